// The one way to run a COLMAP subcommand.
#pragma once

#include "engines/colmap/progress.h"
#include "engines/engine_step.h"
#include "process/engine_process.h"

namespace torvane::engines {

// The subcommand and its options, as add_option() writes them; it works in `folder`. Progress goes
// to the run. A step that starts COLMAP several times gives each the same `shared_progress`, so
// that it never goes back.
//
// Errors: those of run_engine_process(), and an engine failure when COLMAP reports one.
Result<> run_colmap_command(const EngineStep& step, const std::vector<std::string>& arguments,
                            const Path& folder, process::RunContext& run,
                            ColmapProgress* shared_progress = nullptr);

// Adds "[Torvane] ..." to the step's log: what the system decided, and why. A log that can't be
// written doesn't stop the step.
void append_colmap_explanation(const EngineStep& step, std::string_view text);

}  // namespace torvane::engines
