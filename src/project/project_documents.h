// Reading and changing project.json. A run owns the document of its project and keeps it in memory;
// everybody else changes it through update_project_metadata().
#pragma once

#include "project/project_metadata.h"
#include "project/project_paths.h"

namespace torvane::project {

struct IndexedProject {
  Path folder;
  Uuid id;
  ProjectMetadata metadata;
};

Result<IndexedProject> load_indexed_project(const Uuid& id);
// Fails when the folder holds another project.
Result<ProjectMetadata> read_verified_metadata(const Path& folder, const Uuid& id);

Result<> save_project_metadata(const ProjectPaths& paths, const ProjectMetadata& metadata);

// Loads the document, calls `change` and saves it, one change after another. Who repairs a status
// takes the generation lock first: the other program may be working on that very project.
Result<ProjectMetadata> update_project_metadata(
    const Path& folder, const Uuid& id, const std::function<Result<>(ProjectMetadata&)>& change);

}  // namespace torvane::project
