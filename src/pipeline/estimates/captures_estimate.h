// How long a generation from these captures will take.
#pragma once

#include "pipeline/estimates/time_estimate.h"
#include "pipeline/inputs/capture_analysis.h"

namespace torvane::pipeline {

// `analyses` are what was found in the captures. Nothing when not one frame is planned. Only
// earlier runs on the same card count. `project_pictures` are those of the finished project that
// the captures are added to. A training that is already settled counts as it is.
std::optional<RuntimeEstimate> estimate_materials_generation_time(
    const std::vector<CaptureInput>& captures, const std::vector<CaptureAnalysis>& analyses,
    Quality quality, const process::TrainerGpuDevice& card, uint64_t project_pictures = 0,
    const std::optional<presets::ResolvedBrushTrainingPreset>& preset = {});

}  // namespace torvane::pipeline
