// The one way to train: from a prepared dataset to a model file.
#pragma once

#include "engines/brush/command.h"
#include "engines/engine_step.h"
#include "process/run_context.h"

namespace torvane::engines {

// The model file that the trainer has exported, one that this run has written: what an earlier one
// left in the export folder is removed before the trainer starts. Steps and messages go to the run.
//
// Errors: those of run_engine_process(); an engine failure with the last splat count when the
// trainer reports one; a message when it works on another graphics card than the chosen one, which
// ends it at once, or writes no model.
Result<Path> run_trainer(const EngineStep& step, const BrushTraining& training,
                         process::RunContext& run);

// The model file in an export folder; a message when there is none.
Result<Path> find_trainer_export(const Path& folder);

}  // namespace torvane::engines
