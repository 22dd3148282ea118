// The quality tiers: what belongs to each beside its part of pipeline-optimization.json (config.h).
// Saved projects are held against these figures, so no other document changes them.
#pragma once

#include <array>

#include "base/enumerations.h"

namespace torvane::presets {

struct TierLimits {
  struct MemoryStep {
    uint64_t from_gib;  // of graphics memory
    uint32_t splats;
  };

  double splat_coefficient;  // splat_budget.h has the formula
  uint32_t panorama_width;   // at most, in which panoramas are worked on
  BrushTrainingProfile panorama_profile;
  std::array<MemoryStep, 4> panorama_splats;  // at most in training; the largest memory first
};

const TierLimits& tier_limits(Quality tier);

}  // namespace torvane::presets
