// The sizes at which a run works with its pictures, and the trainer profile that it begins with.
#pragma once

#include <cstdint>
#include <optional>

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

// The trainer profile with which a tier begins; `high` goes by the graphics memory, where unknown
// memory is little.
BrushTrainingProfile initial_brush_profile(Quality tier, std::optional<uint64_t> memory_mib);

// For pictures of this displayed size. Frames of a video are taken smaller where the profile wants
// that (`downscale`); the user's own pictures keep their size.
PlannerResolutionPlan select_initial_brush_profile(Quality tier, std::optional<uint64_t> memory_mib,
                                                   uint32_t width, uint32_t height, bool downscale);

}  // namespace torvane::presets
