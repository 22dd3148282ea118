// What a snapshot tells of the source project beside its files: source/context.json.
#pragma once

#include "pipeline/reshoot/frozen_source.h"
#include "pipeline/reshoot/snapshot/snapshot.h"
#include "pipeline/state/state_file.h"
#include "project/project_metadata.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

// Of a finished project, for its snapshot. What the project itself has taken from an earlier one is
// told as it was told then.
Result<FrozenBaseContext> describe_base_project(const project::ProjectPaths& paths,
                                                const project::ProjectMetadata& metadata,
                                                const PipelineStateFile& state,
                                                std::string source_identity,
                                                const CancelToken& cancel);

// From a snapshot that is proved. Every picture must belong to one capture.
Result<FrozenBaseContext> read_source_context(const Path& snapshot);

// From the snapshot of a project that has captures added to another one. Proves no more than the
// manifest and this file, which is quick.
Result<FrozenBaseContext> load_reshoot_snapshot_v3(const project::ProjectPaths& paths,
                                                   const CancelToken& cancel);

}  // namespace torvane::pipeline
