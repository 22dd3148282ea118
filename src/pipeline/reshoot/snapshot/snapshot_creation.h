// Freezing a finished project before a run adds captures to it.
#pragma once

#include "pipeline/reshoot/snapshot/snapshot.h"

namespace torvane::pipeline {

struct SnapshotSourceFile {
  Path source;
  std::string destination;  // in the snapshot
  SnapshotAssetRole role = SnapshotAssetRole::kOther;
};

struct SnapshotRequest {
  Path target;  // the snapshot's folder
  Path sparse_model;
  Path database;
  std::optional<Path> initialization;  // splat model to train on from
  std::vector<SnapshotSourceFile> files;
  std::optional<std::string> coordinate_frame_id;  // else the sparse model's own
  std::optional<Uuid> base_project_id;
  // Asked when all is copied: fails when what was copied may be of two different states.
  std::function<Result<>()> still_unchanged;
};

// Copies the files, reading each once, and tells what they are. The snapshot appears whole or not
// at all. One of the same content that is there already is kept and given back; any other one is
// never replaced.
Result<ReshootSnapshotV3> create_reshoot_snapshot(const SnapshotRequest& request,
                                                  const CancelToken& cancel,
                                                  const SnapshotProgress& progress = {});

}  // namespace torvane::pipeline
