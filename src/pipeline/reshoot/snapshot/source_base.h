// What COLMAP begins with in a run that adds captures to a project: copies of that project's sparse
// model and database, in work/colmap/base-model and work/colmap/base-database.db. Nobody writes to
// them either; they only lie where COLMAP's other files do.
#pragma once

#include "base/cancel_token.h"
#include "base/result.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

Path base_model(const project::ProjectPaths& paths);
Path base_database(const project::ProjectPaths& paths);

// Makes them from the snapshot of this identity, or proves that they are there. Others in their
// places are a failure, and stay.
Result<> restore_reshoot_base(const project::ProjectPaths& paths,
                              const std::optional<std::string>& snapshot_identity,
                              const CancelToken& cancel);

}  // namespace torvane::pipeline
