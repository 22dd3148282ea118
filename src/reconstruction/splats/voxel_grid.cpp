#include "reconstruction/splats/voxel_grid.h"

#include <utility>

namespace torvane::reconstruction {

size_t VoxelGrid::slot_of(const Voxel& place) const {
  uint64_t hash = 0;
  for (int32_t part : place) {
    hash = (hash ^ static_cast<uint32_t>(part)) * 0x9E3779B97F4A7C15;
    hash ^= hash >> 32;
  }
  const auto is_other = [&](const Brick& brick) {
    return brick.place[0] != place[0] || brick.place[1] != place[1] || brick.place[2] != place[2];
  };
  size_t slot = hash & (bricks_.size() - 1);
  while (bricks_[slot].cells != 0 && is_other(bricks_[slot]))
    slot = (slot + 1) & (bricks_.size() - 1);
  return slot;
}

void VoxelGrid::mark(const Voxel& voxel) {
  const Voxel place = brick_place(voxel);
  Brick& brick = bricks_[slot_of(place)];
  const bool is_new = brick.cells == 0;
  brick.place = place;
  brick.cells |= uint64_t{1} << cell_in_brick(voxel[0], voxel[1], voxel[2]);
  if (is_new && ++used_ * 2 > bricks_.size()) grow();
}

void VoxelGrid::grow() {
  const std::vector<Brick> before = std::exchange(bricks_, std::vector<Brick>(bricks_.size() * 2));
  for (const Brick& brick : before)
    if (brick.cells != 0) bricks_[slot_of(brick.place)] = brick;
}

size_t VoxelGrid::number_voxels() {
  size_t count = 0;
  for (Brick& brick : bricks_) {
    brick.first_number = count;
    count += std::popcount(brick.cells);
  }
  return count;
}

uint32_t VoxelGrid::number_of(const Voxel& marked) const {
  return bricks_[slot_of(brick_place(marked))].number(
      cell_in_brick(marked[0], marked[1], marked[2]));
}

std::array<const VoxelGrid::Brick*, 27> VoxelGrid::bricks_around(const Brick& brick) const {
  const auto& [x, y, z] = brick.place;
  std::array<const Brick*, 27> around;
  for (int i = 0; i < 27; ++i)
    around[i] = &bricks_[slot_of({x + i % 3 - 1, y + i / 3 % 3 - 1, z + i / 9 - 1})];
  return around;
}

}  // namespace torvane::reconstruction
