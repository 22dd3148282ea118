// The finished project that new captures are added to. Nothing here ever writes to it.
#pragma once

#include "base/cancel_token.h"
#include "pipeline/state/state_file.h"
#include "project/project_metadata.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

// A finished project that captures can be added to, with all that was proved of it.
struct ValidatedReshootSource {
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

// Looks at everything that a run takes from the project: the published model, the pictures, the
// sparse model and the database behind it. What is said to the user is the failure's text.
Result<ValidatedReshootSource> validate_reshoot_source_snapshot(const Uuid& project_id,
                                                                const CancelToken& cancel);

// Another one as soon as anything has changed that a run takes from the project. The user agrees to
// one state of it; the run uses no other.
Result<std::string> compute_reshoot_source_identity(const ValidatedReshootSource& source);
// What is said when it is another one than the user has agreed to.
std::unexpected<Error> source_project_changed_error();

}  // namespace torvane::pipeline
