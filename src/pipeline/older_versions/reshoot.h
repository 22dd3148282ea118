// Captures that an earlier version was adding to a finished project.
#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// Today's runs begin with a copy of the finished project, and so does this: the work of the earlier
// version is taken over as far as it can be trusted and belongs to that copy, and the run goes on
// as one of today's: false. A model that only has to be trained to its end, or published, needs no
// copy any more: true, and the run has its result.
//
// Until the new state is saved, all that the earlier version has left stays there.
Result<bool> continue_earlier_reshoot(Run& run);

}  // namespace torvane::pipeline
