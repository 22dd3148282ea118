// What people are told of the frames that a video gets, or why it gets none.
#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// Of one video.
void tell_bridge_plan(const Run& run, const BridgeBackfillPlan& plan);
// Of all, once the better model is the run's. A warning when it still lacks much of them.
void tell_bridge_result(const Run& run, const PlannerBridgeMetrics& bridge);

}  // namespace torvane::pipeline
