// Unfinished projects of one video or one folder of photos, from versions whose state kept only a
// flag for each stage that was done.
#pragma once

#include "pipeline/recovery/preparation_log.h"

namespace torvane::pipeline {

// What is really there of that work becomes today's, and the road goes on behind it: false. True
// when only the publication of a trained model was missing, and the run has its result.
Result<bool> continue_classic_project(Run& run, PreparationLog& log);

}  // namespace torvane::pipeline
