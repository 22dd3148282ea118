// The training that follows when the first one has filled the graphics card's memory.
#pragma once

#include "presets/training_preset.h"

namespace torvane::presets {

// The preset of the one retry after memory was full at `last_splats`; nothing when no smaller
// training would keep all initial points.
std::optional<ResolvedBrushTrainingPreset> oom_retry_preset(
    const ResolvedBrushTrainingPreset& current, std::optional<uint64_t> last_splats,
    uint64_t initial_points);

}  // namespace torvane::presets
