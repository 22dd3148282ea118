// Finished projects of older versions. Their state tells nothing of single captures, and several
// sparse models can lie in them.
#pragma once

#include "pipeline/state/state_file.h"
#include "project/project_paths.h"
#include "reconstruction/colmap/registration.h"

namespace torvane::pipeline {

// What the state would say if all pictures of the project were one capture.
Result<InputCheckpoint> describe_older_inputs(const project::ProjectPaths& paths,
                                              const project::ProjectMetadata& metadata,
                                              const PipelineStateFile& state);

struct SparseModelCandidate {
  reconstruction::SparseRegistration model;
  std::optional<std::string> candidate_id;  // of one that lies under "candidates"
};

// The model that the project's planner has recorded as its best one, else the one with the most
// pictures in it. `expected` is what is known of the published result: where some models are like
// it, it is one of those.
Result<SparseModelCandidate> choose_best_source_reconstruction(
    const project::ProjectPaths& paths, const Path& images,
    const std::optional<project::ProjectOutput>& expected);

}  // namespace torvane::pipeline
