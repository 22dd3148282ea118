// The trainer's settings for one training, as resolved and as kept with the project.
#pragma once

#include <cstdint>
#include <optional>

#include "base/enumerations.h"
#include "json/type.h"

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

}  // namespace torvane::presets
