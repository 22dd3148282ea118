// Splats on the card, and what has their form: gradients, moments. No buffer is larger than what
// every card allows, however many splats there are.
#pragma once

#include <algorithm>
#include <bit>

#include "trainer/card/kernel_list.h"
#include "trainer/splat.h"

namespace trainer::card {

class SplatBlocks {
 public:
  static constexpr size_t kBlock = 1 << 19, kLeast = 256;
  static constexpr size_t kPlanes = 15;

  // Room for so many. Tests make smaller blocks.
  static Result<SplatBlocks> make(Device& device, size_t splats, size_t most_in_block = kBlock);
  // Keeps what is there. Waits for all work where there is too little room.
  Result<> grow(Device& device, KernelList& list, size_t splats);

  // How many fit into what so many take.
  static size_t room_for(size_t splats) {
    const size_t block = std::clamp<size_t>(std::bit_ceil(splats), kLeast, kBlock);
    return (splats + block - 1) / block * block;
  }
  size_t room() const { return buffers_.size() * stride_; }
  // Splats from one plane to the next.
  uint32_t stride() const { return stride_; }
  // A kernel that goes over splats runs once for each: buffer i begins with splat i * stride().
  const std::vector<Buffer>& buffers() const { return buffers_; }

  Result<> write(std::span<const Splat> splats);
  Result<> read(std::span<Splat> splats) const;
  Result<> clear();

 private:
  size_t most_in_block_ = kBlock;
  uint32_t stride_ = 0;
  std::vector<Buffer> buffers_;
};

}  // namespace trainer::card
