// Bridges of earlier versions. They worked in the project's own folders: frames of the video joined
// those that were there, their features and matches went into COLMAP's database, and a larger model
// was made beside the first one. What they were about to change they had kept before, in
// work/colmap/legacy-bridge-snapshot.
#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// A bridge that was interrupted, or that failed and was not yet taken back, is as if it had never
// been: database, pictures and state are those of the snapshot. Whatever stops this, the next run
// does it again. Where the snapshot is missing, damaged or not of this bridge, only the frames go
// that were on their way into the project. Other projects pass.
//
// Afterwards `bridge_backfill` says that there was no bridge, or that one has failed: those don't
// get another.
Result<> undo_unfinished_bridge(Run& run);

}  // namespace torvane::pipeline
