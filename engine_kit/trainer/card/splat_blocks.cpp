#include "trainer/card/splat_blocks.h"

#include <algorithm>

namespace trainer::card {
namespace {

using Four = std::array<float, 4>;

}  // namespace

Result<SplatBlocks> SplatBlocks::make(Device& device, size_t splats) {
  SplatBlocks blocks;
  blocks.stride_ = uint32_t(std::clamp<size_t>((splats + 255) / 256 * 256, 256, kBlock));
  for (size_t first = 0; first < std::max<size_t>(splats, 1); first += blocks.stride_) {
    blocks.buffers_.push_back(TRY(Buffer::make(device, kPlanes * blocks.stride_ * sizeof(Four))));
  }
  return blocks;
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
