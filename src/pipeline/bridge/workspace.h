// Where an attempt to join a video works, and what it leaves there when it has succeeded.
#pragma once

#include "pipeline/state/input_checkpoint.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

// The run's folders, with work/joint-bridge in place of work/. Logs stay in the project's folder.
project::ProjectPaths bridge_workspace(const project::ProjectPaths& paths);

// What stands before "frame_" in the names of a video's pictures; nothing where it has none.
std::optional<std::string> frame_namespace(const PreparedCapture& video);

// publication.json in the workspace.
struct BridgePublication {
  InputCheckpoint checkpoint;          // the run's, with the sources as they are to be
  Path model;                          // from the workspace
  std::vector<std::string> additions;  // names of the new frames

  static const json::Type& json();
};
Path bridge_publication_file(const project::ProjectPaths& paths);

// The folder of the published model, also after the project was moved.
Result<Path> resolve_bridge_model_path(const project::ProjectPaths& paths,
                                       const BridgePublication& publication);

// The publication adds the planned frames to the saved plan and changes nothing else, and its
// pictures, database and model are all there and fit each other.
Result<> validate_bridge_publication(const project::ProjectPaths& paths,
                                     const InputCheckpoint& saved,
                                     const BridgePublication& publication,
                                     const CancelToken& cancel);

}  // namespace torvane::pipeline
