// What the planner has decided for a run, and what has come of it.
#pragma once

#include "pipeline/state/state_file.h"
#include "statistics/event.h"

namespace torvane::statistics {

// Adds to the evaluation what the project's state tells of its run.
void add_planner_facts(PlannerEvaluation& evaluation, const pipeline::PipelineStateFile& state);

}  // namespace torvane::statistics
