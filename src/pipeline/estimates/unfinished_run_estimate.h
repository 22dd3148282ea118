// How long a project's generation will still take.
#pragma once

#include "pipeline/estimates/captures_estimate.h"
#include "pipeline/state/state_file.h"

namespace torvane::pipeline {

// The first stage that isn't finished.
PipelineStage next_stage(const PipelineStateFile& state);

// What is finished is left out. Captures that the run hasn't come to yet are looked at. `capture`
// is what the project was made from; states of earlier versions don't tell it.
Result<RuntimeEstimate> estimate_unfinished_run(const engines::EnginePaths& engines,
                                                const PipelineStateFile& state, const Path& capture,
                                                const process::TrainerGpuDevice& card,
                                                process::RunContext& run);

}  // namespace torvane::pipeline
