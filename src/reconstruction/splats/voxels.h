// The occupied cells of an unbounded grid, numbered in the order in which they were first met.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace torvane::reconstruction {

using Voxel = std::array<int32_t, 3>;

class VoxelTable {
 public:
  static constexpr uint32_t kNone = UINT32_MAX;

  VoxelTable() : slots_(1024, kNone) {}

  uint32_t add(const Voxel& voxel);         // or the number that it has
  uint32_t find(const Voxel& voxel) const;  // kNone when nobody added it
  size_t size() const { return voxels_.size(); }
  const Voxel& operator[](uint32_t number) const { return voxels_[number]; }

  // Calls use(number) for the up to 26 occupied cells around one.
  template <class Use>
  void for_each_neighbour(uint32_t number, Use use) const {
    const Voxel centre = voxels_[number];
    for (int step = 0; step < 27; ++step) {
      const std::array<int, 3> offset = {step % 3 - 1, step / 3 % 3 - 1, step / 9 - 1};
      Voxel voxel;
      bool inside = step != 13;
      for (int axis = 0; axis < 3; ++axis)
        inside &= !__builtin_add_overflow(centre[axis], offset[axis], &voxel[axis]);
      if (const uint32_t found = inside ? find(voxel) : kNone; found != kNone) use(found);
    }
  }

 private:
  // Where the voxel's number stands, or has to be put.
  size_t slot_of(const Voxel& voxel) const;

  std::vector<Voxel> voxels_;
  std::vector<uint32_t> slots_;  // a power of two of them, at most half in use
};

}  // namespace torvane::reconstruction
