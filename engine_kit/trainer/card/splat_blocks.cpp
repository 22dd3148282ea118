#include "trainer/card/splat_blocks.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace trainer::card {
namespace {

using Four = std::array<float, 4>;

}  // namespace

Result<SplatBlocks> SplatBlocks::make(Device& device, size_t splats, size_t most_in_block) {
  SplatBlocks blocks;
  blocks.most_in_block_ = most_in_block;
  // A power of two, so that a growing model rarely needs another one.
  blocks.stride_ = uint32_t(std::clamp(std::bit_ceil(splats), kLeast, most_in_block));
  for (size_t first = 0; first < std::max<size_t>(splats, 1); first += blocks.stride_) {
    blocks.buffers_.push_back(TRY(Buffer::make(device, kPlanes * blocks.stride_ * sizeof(Four))));
  }
  return blocks;
}

Result<> SplatBlocks::grow(Device& device, KernelList& list, size_t splats) {
  if (splats <= room()) return {};
  if (stride_ < most_in_block_) {
    const SplatBlocks old = std::exchange(*this, TRY(make(device, splats, most_in_block_)));
    for (size_t plane = 0; plane < kPlanes; ++plane) {
      list.copy(old.buffers_[0], plane * old.stride_ * sizeof(Four), buffers_[0],
                plane * stride_ * sizeof(Four), old.stride_ * sizeof(Four));
    }
    return list.finish();
  }
  while (room() < splats) {
    buffers_.push_back(TRY(Buffer::make(device, kPlanes * stride_ * sizeof(Four))));
  }
  return {};
}

Result<> SplatBlocks::write(std::span<const Splat> splats) {
  std::vector<Four> plane;
  for (size_t first = 0; first < splats.size(); first += stride_) {
    const auto block = splats.subspan(first, std::min<size_t>(stride_, splats.size() - first));
    plane.resize(block.size());
    for (size_t p = 0; p < kPlanes; ++p) {
      for (size_t i = 0; i < block.size(); ++i)
        std::copy_n(values(block[i]) + 4 * p, 4, plane[i].data());
      TRY(buffers_[first / stride_].write(std::span<const Four>(plane), p * stride_));
    }
  }
  return {};
}

Result<> SplatBlocks::read(std::span<Splat> splats) const {
  std::vector<Four> plane;
  for (size_t first = 0; first < splats.size(); first += stride_) {
    const auto block = splats.subspan(first, std::min<size_t>(stride_, splats.size() - first));
    plane.resize(block.size());
    for (size_t p = 0; p < kPlanes; ++p) {
      TRY(buffers_[first / stride_].read(std::span(plane), p * stride_));
      for (size_t i = 0; i < block.size(); ++i)
        std::copy_n(plane[i].data(), 4, values(block[i]) + 4 * p);
    }
  }
  return {};
}

Result<> SplatBlocks::clear() {
  for (Buffer& buffer : buffers_) TRY(buffer.clear());
  return {};
}

}  // namespace trainer::card
