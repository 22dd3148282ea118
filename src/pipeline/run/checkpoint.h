#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// Keeps in the project what the run has finished so far, with the manifests that prove it: a later
// run goes on from here.
Result<> save_checkpoint(Run& run);

}  // namespace torvane::pipeline
