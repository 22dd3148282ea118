// The road of a capture: from the input files to the published model, one stage after another.
#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// Goes on from what the state says is finished; that has to be proved before.
Result<> run_generation(Run& run);

}  // namespace torvane::pipeline
