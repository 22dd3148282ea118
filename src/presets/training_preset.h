// The trainer's settings for one training, as resolved and as kept with the project.
#pragma once

#include <cstdint>
#include <optional>

#include "base/enumerations.h"
#include "base/result.h"
#include "json/type.h"
#include "presets/resolution_plan.h"
#include "presets/splat_budget.h"

namespace torvane::presets {

// How the trainer adds splats. Without it the trainer takes its own values.
struct BrushDensificationPreset {
  float growth_grad_threshold = 0;
  float growth_select_fraction = 0;
  uint32_t growth_stop_iter = 0;

  bool operator==(const BrushDensificationPreset&) const = default;
  static const json::Type& json();
};

struct BrushTrainingPreset {
  uint64_t total_steps = 0;
  uint32_t max_resolution = 0;  // longer edge of the training images
  uint32_t refine_every = 0;
  std::optional<uint32_t> max_splats;
  std::optional<BrushDensificationPreset> densification;

  bool operator==(const BrushTrainingPreset&) const = default;
  static const json::Type& json();
};

// The values of the panorama recipe from which a preset was made.
struct PanoramaTrainingSnapshot {
  uint32_t recipe_version = 0;
  Quality quality = Quality::kFast;
  bool automatic_optimization = false;
  std::optional<uint32_t> memory_max_splats;
  uint64_t initial_points = 0;
  bool initial_points_override = false;  // there are more initial points than the budget allows

  bool operator==(const PanoramaTrainingSnapshot&) const = default;
  static const json::Type& json();
};

struct ResolvedBrushTrainingPreset {
  BrushTrainingProfile profile = BrushTrainingProfile::kLegacy;
  std::optional<uint64_t> detected_total_memory_mb;
  std::optional<uint32_t> configured_max_splats;
  std::optional<PanoramaTrainingSnapshot> panorama;
  BrushTrainingPreset preset;

  bool operator==(const ResolvedBrushTrainingPreset&) const = default;
  static const json::Type& json();
};

// How messages write a profile: "high-low" for highLow.
std::string_view shown_name(BrushTrainingProfile profile);

// The operations below go by the configuration in force. Memory is the training card's, in MiB.

// Training never enlarges a picture, so the longer edge of the pictures is a limit, when known.
ResolvedBrushTrainingPreset brush_profile_preset(BrushTrainingProfile profile,
                                                 std::optional<uint64_t> memory_mib,
                                                 std::optional<uint32_t> longer_edge);

ResolvedBrushTrainingPreset quality_brush_preset(Quality tier, bool automatic_optimization,
                                                 std::optional<uint64_t> memory_mib,
                                                 std::optional<uint32_t> longer_edge);

// For a run whose sizes are planned. The tier `high` still trains by the memory that is there: its
// plan is made for unlimited memory, so that frames have one size on every machine.
ResolvedBrushTrainingPreset brush_preset_for_plan(Quality tier, std::optional<uint64_t> memory_mib,
                                                  const PlannerResolutionPlan& plan);

// The planned preset with its splat limit lowered to what the capture is worth, but never below the
// number of initial splats (`initial_splats`, else the sparse points).
Result<ResolvedBrushTrainingPreset> resolve_generation_splat_budget(
    Quality tier, std::optional<uint64_t> memory_mib, const PlannerResolutionPlan& plan,
    const std::optional<FineSplatBudget>& budget, uint64_t sparse_points,
    std::optional<uint64_t> initial_splats);

}  // namespace torvane::presets
