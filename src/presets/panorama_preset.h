// Trainer presets of panorama projects: by the tier's recipe and the graphics memory.
#pragma once

#include "presets/training_preset.h"

namespace torvane::presets {

// Fails when there are more initial points than any panorama training takes, because some of them
// would be thrown away.
Result<ResolvedBrushTrainingPreset> check_initialization_within_budget(
    Quality tier, bool automatic_optimization, std::optional<uint64_t> memory_mib,
    uint32_t face_size, uint64_t initial_points);

// The check with automatic optimisation on, where the tier `high` takes its limit not from the
// memory but from the sparse model: 40 splats a point.
Result<ResolvedBrushTrainingPreset> check_generation_policy_limits(
    Quality tier, std::optional<uint64_t> memory_mib, uint32_t face_size, uint64_t sparse_points,
    uint64_t initial_points);

}  // namespace torvane::presets
