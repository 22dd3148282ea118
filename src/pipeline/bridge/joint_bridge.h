// A video of which too few frames are in the model gets more of them, chosen where the
// reconstruction has lost its way.
#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// One round for each reconstruction, where the run's plan allows it; most runs need none. The new
// model takes the place of the first one when it holds more of the pictures that were there before.
// Whatever goes wrong, the run goes on with the first model. One that the user has stopped
// meanwhile tries again when it goes on; one that has crashed does so once. Only where a video
// isn't there to give the frames does the run end, as kMissingVideo: it needs no more than to be
// put back. Who goes on without it gets what the first model holds.
Result<> publish_joint_bridge(Run& run);

}  // namespace torvane::pipeline
