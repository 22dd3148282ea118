// Projects that an earlier version of this program has begun. All that is known of them stands in
// this folder, and this is its only door to the road of a run.
#pragma once

#include "pipeline/recovery/preparation_log.h"

namespace torvane::pipeline {

// Makes such a project one of today's, with all of its work that can be trusted: false, and the run
// goes on as always. True when that already gave the run its result. A project that doesn't say
// enough of itself fails, and stays what it was.
//
// It may train a model for hours: the project should say that it is running.
Result<bool> continue_earlier_project(Run& run, PreparationLog& log);

}  // namespace torvane::pipeline
