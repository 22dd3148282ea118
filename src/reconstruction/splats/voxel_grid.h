// The occupied cells of an unbounded grid. First all of them are marked, then they get numbers from
// 0 on, and what is known of them can be kept in plain lists.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <vector>

namespace torvane::reconstruction {

using Voxel = std::array<int32_t, 3>;

class VoxelGrid {
 public:
  void mark(const Voxel& voxel);
  // Gives their number.
  size_t number_voxels();
  uint32_t number_of(const Voxel& marked) const;

  // Calls use(a, b) once for any two voxels that touch, be it at a corner.
  template <class Use>
  void for_each_touching_pair(Use use) const;

 private:
  // 4 x 4 x 4 cells. Cells that lie side by side are mostly in one brick, and have numbers that
  // follow each other.
  struct Brick {
    Voxel place{};  // in bricks
    uint32_t first_number = 0;
    uint64_t cells = 0;  // a bit for each marked one

    bool has(int cell) const { return cells >> cell & 1; }
    uint32_t number(int cell) const {
      return first_number + std::popcount(cells & ((uint64_t{1} << cell) - 1));
    }
  };
  static Voxel brick_place(const Voxel& voxel) {
    return {voxel[0] >> 2, voxel[1] >> 2, voxel[2] >> 2};
  }
  static int cell_in_brick(int x, int y, int z) { return (x & 3) | (y & 3) << 2 | (z & 3) << 4; }

  // Where the brick of this place is, or has to be put.
  size_t slot_of(const Voxel& place) const;
  // The 3 x 3 x 3 bricks around one, x running fastest. Where there is none it has no cells.
  std::array<const Brick*, 27> bricks_around(const Brick& brick) const;
  void grow();

  // A hash table: a power of two of them, at most half with cells.
  std::vector<Brick> bricks_ = std::vector<Brick>(1024);
  size_t used_ = 0;
};

template <class Use>
void VoxelGrid::for_each_touching_pair(Use use) const {
  for (const Brick& brick : bricks_) {
    if (brick.cells == 0) continue;
    const auto around = bricks_around(brick);
    for (uint64_t rest = brick.cells; rest != 0; rest &= rest - 1) {
      const int cell = std::countr_zero(rest);
      // Half of the 26 directions; the other half are these seen from the other side.
      for (int direction = 14; direction < 27; ++direction) {
        const int x = (cell & 3) + direction % 3 - 1;
        const int y = (cell >> 2 & 3) + direction / 3 % 3 - 1;
        const int z = (cell >> 4) + direction / 9 - 1;
        const Brick& other = *around[13 + (x >> 2) + 3 * (y >> 2) + 9 * (z >> 2)];
        const int other_cell = cell_in_brick(x, y, z);
        if (other.has(other_cell)) use(brick.number(cell), other.number(other_cell));
      }
    }
  }
}

}  // namespace torvane::reconstruction
