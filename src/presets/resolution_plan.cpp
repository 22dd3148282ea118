#include "presets/resolution_plan.h"

#include <algorithm>
#include <cmath>

#include "json/record.h"
#include "presets/current_config.h"

namespace torvane::presets {

JSON_RECORD(PlannerResolutionPlan,
            required("policyVersion", &PlannerResolutionPlan::policy_version),
            required("workingWidth", &PlannerResolutionPlan::working_width),
            required("workingHeight", &PlannerResolutionPlan::working_height),
            required("sfmMaxImageSize", &PlannerResolutionPlan::sfm_max_image_size),
            required("brushInitialMaxResolution",
                     &PlannerResolutionPlan::brush_initial_max_resolution),
            required("brushInitialProfile", &PlannerResolutionPlan::brush_initial_profile));

BrushTrainingProfile initial_brush_profile(Quality tier, std::optional<uint64_t> memory_mib) {
  const PipelineConfig config = current_pipeline_config();
  if (tier != Quality::kHigh)
    return config->qualities[tier].automatic_optimization_on.initial_brush_profile;
  if (!memory_mib || *memory_mib < config->high_vram.standard_minimum_mib)
    return BrushTrainingProfile::kHighLow;
  return *memory_mib < config->high_vram.large_minimum_mib ? BrushTrainingProfile::kHighStandard
                                                           : BrushTrainingProfile::kHighLarge;
}

PlannerResolutionPlan select_initial_brush_profile(Quality tier, std::optional<uint64_t> memory_mib,
                                                   uint32_t width, uint32_t height,
                                                   bool downscale) {
  const BrushTrainingProfile name = initial_brush_profile(tier, memory_mib);
  const PipelineConfig config = current_pipeline_config();
  const BrushProfileConfig& profile = config->brush_profiles[name];
  const uint32_t longer = std::max({width, height, 1u});
  const uint32_t edge = downscale ? std::min(longer, profile.working_max_edge) : longer;
  const auto working = [&](uint32_t side) {
    return std::max(1u, static_cast<uint32_t>(std::round(double(side) * edge / longer)));
  };
  return {.policy_version = 1,
          .working_width = working(width),
          .working_height = working(height),
          .sfm_max_image_size = profile.sfm_max_image_size,
          .brush_initial_max_resolution = std::min(profile.max_resolution, edge),
          .brush_initial_profile = name};
}

}  // namespace torvane::presets
