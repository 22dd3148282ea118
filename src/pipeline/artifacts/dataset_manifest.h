#pragma once

#include "pipeline/artifacts/file_fingerprints.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

// Of the trainer's folder, once it is proved to be whole. The pictures count by their size and time
// only: there are thousands.
Result<ArtifactManifest> build_training_dataset_manifest(const project::ProjectPaths& paths,
                                                         std::string attempt_id,
                                                         std::string upstream_identity,
                                                         const CancelToken& cancel);

}  // namespace torvane::pipeline
