#pragma once

#include "pipeline/state/state_file.h"
#include "project/project_metadata.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

// A finished project that captures can be added to, with all that was proved of it.
struct ValidatedBaseProject {
  project::ProjectPaths paths;
  project::ProjectMetadata metadata;
  PipelineStateFile state;
  Path sparse_model;                  // which stays as it is while new pictures join it
  Path frames, colmap_frames, masks;  // folders
  Path database;
  std::vector<std::string> names;  // of the prepared pictures
  // Where COLMAP read the frames themselves: what they and all that was made from them hold.
  std::optional<std::string> shared_frames_identity;
};

}  // namespace torvane::pipeline
