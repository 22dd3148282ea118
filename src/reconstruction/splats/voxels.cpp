#include "reconstruction/splats/voxels.h"

namespace torvane::reconstruction {

size_t VoxelTable::slot_of(const Voxel& voxel) const {
  uint64_t hash = 0;
  for (int32_t part : voxel) {
    hash = (hash ^ static_cast<uint32_t>(part)) * 0x9E3779B97F4A7C15;
    hash ^= hash >> 32;
  }
  size_t slot = hash & (slots_.size() - 1);
  while (slots_[slot] != kNone && voxels_[slots_[slot]] != voxel)
    slot = (slot + 1) & (slots_.size() - 1);
  return slot;
}

uint32_t VoxelTable::find(const Voxel& voxel) const { return slots_[slot_of(voxel)]; }

uint32_t VoxelTable::add(const Voxel& voxel) {
  const size_t slot = slot_of(voxel);
  if (slots_[slot] != kNone) return slots_[slot];
  const uint32_t number = slots_[slot] = voxels_.size();
  voxels_.push_back(voxel);
  if (voxels_.size() * 2 > slots_.size()) {
    slots_.assign(slots_.size() * 2, kNone);
    for (uint32_t i = 0; i < voxels_.size(); ++i) slots_[slot_of(voxels_[i])] = i;
  }
  return number;
}

}  // namespace torvane::reconstruction
