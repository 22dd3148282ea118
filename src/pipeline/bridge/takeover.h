// How a model that was joined by more frames takes the place of the first one.
//
// The attempt leaves it in its workspace, with a document that says what belongs to it. From then
// on the takeover can be begun again as often as it is interrupted, without any engine: the
// document waits as long as the state calls the bridge "running".
#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// What has become of the bridge, in the state and in its figures.
void settle_joint_bridge(PipelineStateFile& state, BridgeBackfillStatus status);

// Takes over what a finished attempt has left, where that waits; false when nothing does. The first
// model goes only when all is there that takes its place.
Result<bool> reconcile_bridge_publication(Run& run);

// Finishes the attempt of an earlier run, before its finished stages are proved. What can't be
// taken over is given up; on a full disk it waits, and the run fails.
Result<> finish_joint_bridge(Run& run);

}  // namespace torvane::pipeline
