#include "presets/smaller_training.h"

#include <algorithm>

#include "presets/current_config.h"

namespace torvane::presets {

std::optional<ResolvedBrushTrainingPreset> oom_retry_preset(
    const ResolvedBrushTrainingPreset& current, std::optional<uint64_t> last_splats,
    uint64_t initial_points) {
  const auto profile = current_pipeline_config()->brush_profiles[current.profile].oom_fallback;
  if (!profile) return std::nullopt;
  ResolvedBrushTrainingPreset retry = brush_profile_preset(
      *profile, current.detected_total_memory_mb, current.preset.max_resolution);

  // A capture may be worth less than the smaller profile allows.
  uint64_t limit = std::min(retry.preset.max_splats.value_or(UINT32_MAX),
                            current.preset.max_splats.value_or(UINT32_MAX));
  if (limit < initial_points) return std::nullopt;
  const uint64_t last = last_splats.value_or(0);
  const uint64_t four_fifths = last / 5 * 4 + last % 5 * 4 / 5;
  // Where memory was full before the model could grow, smaller pictures help.
  if (four_fifths != 0) limit = std::min(limit, std::max(four_fifths, initial_points));

  if (current.panorama) {
    retry.panorama = current.panorama;
    retry.preset = {.total_steps = current.preset.total_steps,
                    .max_resolution = retry.preset.max_resolution,
                    .refine_every = current.preset.refine_every,
                    .densification = current.preset.densification};
  }
  retry.preset.max_splats = static_cast<uint32_t>(limit);
  return retry;
}

}  // namespace torvane::presets
