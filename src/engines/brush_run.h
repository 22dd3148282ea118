// The one way to train: from a prepared dataset to a model file.
#pragma once

#include "engines/brush_command.h"
#include "engines/engine_paths.h"
#include "process/run_context.h"

namespace torvane::engines {

// Where a training runs and who follows it.
struct BrushStep {
  EnginePaths engines;
  Path log;                                // all that the trainer says is appended
  process::ProcessObserver observer = {};  // hears it too
};

// The model file that the trainer has exported, one that this run has written: what an earlier one
// left in the export folder is removed before the trainer starts. Steps and messages go to the run.
//
// Errors: those of run_engine_process(); an engine failure with the last splat count when the
// trainer reports one; a message when it works on another graphics card than the chosen one, which
// ends it at once, or writes no model.
Result<Path> run_trainer(const BrushStep& step, const BrushTraining& training,
                         process::RunContext& run);

}  // namespace torvane::engines
