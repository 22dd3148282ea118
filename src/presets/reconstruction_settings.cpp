#include "presets/reconstruction_settings.h"

#include "presets/current_config.h"

namespace torvane::presets {

AutomaticQualitySettings automatic_quality_settings(Quality tier) {
  const PipelineConfig config = current_pipeline_config();
  const QualityConfig& quality = config->qualities[tier];
  const auto& automatic = quality.automatic_optimization_on;
  const auto& profile = config->brush_profiles[automatic.initial_brush_profile];
  return {.automatic = automatic,
          .frame_ratio = quality.automatic_optimization_off.frame_ratio,
          .working_max_edge = profile.working_max_edge,
          .sfm_max_image_size = profile.sfm_max_image_size};
}

bool loop_detection_enabled(Quality tier, bool automatic_optimization) {
  return automatic_optimization &&
         current_pipeline_config()->qualities[tier].automatic_optimization_on.loop_detection;
}

bool two_view_tracks_configured(Quality tier, bool automatic_optimization) {
  const PipelineConfig config = current_pipeline_config();
  return automatic_optimization && config->shared.allow_two_view_tracks &&
         config->qualities[tier].automatic_optimization_on.allow_two_view_tracks;
}

ImageMatching choose_image_matching(Quality tier, bool automatic_optimization,
                                    ProjectInputType input, uint64_t image_count,
                                    ImageMatchingStrategy strategy) {
  // Up to 100 pictures all pairs are matched in seconds, and their order does not matter.
  const bool sequential = input == ProjectInputType::kVideo ||
                          (image_count > 100 && strategy == ImageMatchingStrategy::kSequential);
  return {.sequential = sequential,
          .loop_detection = sequential && loop_detection_enabled(tier, automatic_optimization)};
}

}  // namespace torvane::presets
