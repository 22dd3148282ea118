#include "presets/training_preset.h"

#include <algorithm>
#include <limits>

#include "presets/current_config.h"

namespace torvane::presets {
namespace {

ResolvedBrushTrainingPreset resolved(BrushTrainingProfile name, const BrushProfileConfig& profile,
                                     std::optional<uint64_t> memory_mib,
                                     std::optional<uint32_t> longer_edge) {
  const uint32_t most = std::min(profile.max_resolution, longer_edge.value_or(UINT32_MAX));
  return {.profile = name,
          .detected_total_memory_mb = memory_mib,
          .configured_max_splats = profile.max_splats,
          .preset = {.total_steps = profile.total_steps,
                     .max_resolution = std::max(most, 1u),
                     .refine_every = current_pipeline_config()->shared.brush_refine_every,
                     .max_splats = profile.max_splats,
                     .densification = profile.densification}};
}

}  // namespace

std::string_view shown_name(BrushTrainingProfile profile) {
  constexpr std::string_view kNames[] = {"legacy",        "fast",       "balanced",      "high-low",
                                         "high-standard", "high-large", "high-emergency"};
  return kNames[static_cast<size_t>(profile)];
}

ResolvedBrushTrainingPreset brush_profile_preset(BrushTrainingProfile profile,
                                                 std::optional<uint64_t> memory_mib,
                                                 std::optional<uint32_t> longer_edge) {
  return resolved(profile, current_pipeline_config()->brush_profiles[profile], memory_mib,
                  longer_edge);
}

ResolvedBrushTrainingPreset quality_brush_preset(Quality tier, bool automatic_optimization,
                                                 std::optional<uint64_t> memory_mib,
                                                 std::optional<uint32_t> longer_edge) {
  if (automatic_optimization)
    return brush_profile_preset(initial_brush_profile(tier, memory_mib), memory_mib, longer_edge);
  const PipelineConfig config = current_pipeline_config();
  const ManualQualityConfig& manual = config->qualities[tier].automatic_optimization_off;
  BrushProfileConfig profile = config->brush_profiles.legacy;
  profile.total_steps = manual.total_steps;
  profile.max_resolution = manual.max_resolution;
  return resolved(BrushTrainingProfile::kLegacy, profile, memory_mib, longer_edge);
}

ResolvedBrushTrainingPreset brush_preset_for_plan(Quality tier, std::optional<uint64_t> memory_mib,
                                                  const PlannerResolutionPlan& plan) {
  const BrushTrainingProfile profile =
      tier == Quality::kHigh ? initial_brush_profile(tier, memory_mib) : plan.brush_initial_profile;
  return brush_profile_preset(profile, memory_mib, plan.brush_initial_max_resolution);
}

Result<ResolvedBrushTrainingPreset> resolve_generation_splat_budget(
    Quality tier, std::optional<uint64_t> memory_mib, const PlannerResolutionPlan& plan,
    const std::optional<FineSplatBudget>& budget, uint64_t sparse_points,
    std::optional<uint64_t> initial_splats) {
  ResolvedBrushTrainingPreset resolved = brush_preset_for_plan(tier, memory_mib, plan);
  std::optional<uint32_t>& limit = resolved.preset.max_splats;
  if (budget) {
    const uint32_t worth = TRY(compute_splat_budget_for_mode(*budget, sparse_points, tier,
                                                             plan.brush_initial_max_resolution));
    limit = std::min(worth, limit.value_or(worth));
  }
  if (!limit) return resolved;
  const uint64_t initial = initial_splats.value_or(sparse_points);
  if (initial > UINT32_MAX) return fail("Initialization exceeds the supported Splat count range");
  limit = std::max(*limit, static_cast<uint32_t>(initial));
  return resolved;
}

}  // namespace torvane::presets
