// The catalog of projects: project-index.json in the application-data folder says which project
// lies where. Projects may lie anywhere, also on drives that are not there at the moment, so an
// entry stays until its project is deleted.
#pragma once

#include "base/result.h"
#include "json/record.h"

namespace torvane::project {

struct ProjectIndexEntry {
  Uuid id;
  Path path;
  static const json::Type& json();
};

// In the catalog's order; a missing catalog is empty.
Result<std::vector<ProjectIndexEntry>> load_project_index();
Result<ProjectIndexEntry> find_index_entry(const Uuid& id);

// Loads the entries, calls `change` and saves them if it returns true, while all other programs and
// threads wait.
Result<> update_project_index(
    const std::function<Result<bool>(std::vector<ProjectIndexEntry>&)>& change);
// Adds the project, or notes where it lies now.
Result<> upsert_indexed_project(const Uuid& id, const Path& folder);

}  // namespace torvane::project
