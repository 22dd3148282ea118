// The sizes at which a run works with its pictures, and the trainer profile that it begins with.
#pragma once

#include <cstdint>

#include "base/enumerations.h"
#include "json/type.h"

namespace torvane::presets {

struct PlannerResolutionPlan {
  uint32_t policy_version = 0;
  uint32_t working_width = 0;
  uint32_t working_height = 0;
  uint32_t sfm_max_image_size = 0;
  uint32_t brush_initial_max_resolution = 0;
  BrushTrainingProfile brush_initial_profile = BrushTrainingProfile::kLegacy;

  bool operator==(const PlannerResolutionPlan&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::presets
