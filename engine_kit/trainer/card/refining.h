// Refines a model where it lies: the processor sees one number of each splat, and tells what is to
// become of them.
#pragma once

#include "trainer/backend.h"
#include "trainer/card/splat_blocks.h"

namespace trainer::card {

class Refining {
 public:
  Refining(Device& device, KernelList& list) : device_(device), list_(list) {}

  // As Backend::pulls() tells them, from those that Learning has found.
  Result<std::vector<float>> pulls(const SplatBlocks& model, size_t splats, const Buffer& pulls);
  // Makes room where it is needed. Moments lie as moments.h says.
  Result<> refine(SplatBlocks& model, SplatBlocks& moments, const Refinement& refinement);

 private:
  Result<> move(const SplatBlocks& model, const SplatBlocks& moments,
                std::span<const Refinement::Way> ways, bool dividing);

  Device& device_;
  KernelList& list_;
  Buffer ways_, taken_, taken_moments_;
};

}  // namespace trainer::card
