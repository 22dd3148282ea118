#include "presets/panorama_preset.h"

#include <algorithm>

#include "presets/current_config.h"
#include "presets/tier_limits.h"

namespace torvane::presets {
namespace {

constexpr uint64_t kMostInitialPoints = 10000000;

uint32_t splats_in_memory(Quality tier, std::optional<uint64_t> memory_mib) {
  // Cards report a little less than the round size they are sold with.
  const uint64_t mib = memory_mib.value_or(0);
  const uint64_t gib = mib / 1024 + (mib % 1024 >= 512 ? 1 : 0);
  for (const auto& step : tier_limits(tier).panorama_splats)
    if (gib >= step.from_gib) return step.splats;
  return 1000000;
}

}  // namespace

Result<ResolvedBrushTrainingPreset> check_initialization_within_budget(
    Quality tier, bool automatic_optimization, std::optional<uint64_t> memory_mib,
    uint32_t face_size, uint64_t initial_points) {
  if (initial_points > kMostInitialPoints)
    return fail("初始化点数超出当前全景训练预算，已停止训练以避免丢弃初始点。");
  const PipelineConfig config = current_pipeline_config();
  const PanoramaBrushRecipe& recipe = config->panorama_training[tier];
  const uint32_t configured =
      automatic_optimization ? recipe.max_splats : recipe.max_splats_without_optimization;
  const uint32_t in_memory = splats_in_memory(tier, memory_mib);
  const uint32_t budget = std::min(configured, in_memory);
  return ResolvedBrushTrainingPreset{
      .profile = tier_limits(tier).panorama_profile,
      .detected_total_memory_mb = memory_mib,
      .configured_max_splats = configured,
      .panorama = {{.recipe_version = config->panorama_training.recipe_version,
                    .quality = tier,
                    .automatic_optimization = automatic_optimization,
                    .memory_max_splats = in_memory,
                    .initial_points = initial_points,
                    .initial_points_override = initial_points > budget}},
      .preset = {.total_steps = recipe.total_steps,
                 .max_resolution = std::max(face_size, 1u),
                 .refine_every = recipe.refine_every,
                 .max_splats = std::max(budget, static_cast<uint32_t>(initial_points)),
                 .densification = recipe.densification}};
}

Result<ResolvedBrushTrainingPreset> check_generation_policy_limits(
    Quality tier, std::optional<uint64_t> memory_mib, uint32_t face_size, uint64_t sparse_points,
    uint64_t initial_points) {
  const bool by_memory = tier != Quality::kHigh;
  auto resolved = TRY(check_initialization_within_budget(tier, true, memory_mib, face_size,
                                                         by_memory ? initial_points : 0));
  if (by_memory) return resolved;

  if (sparse_points == 0 || sparse_points > UINT32_MAX / 40)
    return fail("COLMAP sparse point budget exceeds the supported Splat count range");
  if (initial_points > UINT32_MAX)
    return fail("Initialization exceeds the supported Splat count range");
  const uint32_t budget = static_cast<uint32_t>(sparse_points) * 40;
  resolved.configured_max_splats = budget;
  resolved.preset.max_splats = std::max(budget, static_cast<uint32_t>(initial_points));
  resolved.panorama->recipe_version = 2;  // marks the limit by sparse points
  resolved.panorama->memory_max_splats.reset();
  resolved.panorama->initial_points = initial_points;
  resolved.panorama->initial_points_override = initial_points > budget;
  return resolved;
}

}  // namespace torvane::presets
