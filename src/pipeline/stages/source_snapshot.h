// The finished project that a run adds captures to, as the run keeps it.
#pragma once

#include "pipeline/reshoot/snapshot/source_context.h"
#include "pipeline/run/run.h"

namespace torvane::pipeline {

struct FrozenBaseProject {
  Path folder;
  ReshootSnapshotV3 snapshot;
  FrozenBaseContext context;
};

// The snapshot of the run's source project: made by its first run, proved by every one. Fails with
// "INPUT_CHANGED" when the project is not the one any more that the user has agreed to.
Result<FrozenBaseProject> take_snapshot(Run& run);

}  // namespace torvane::pipeline
