#include "project/metadata_file.h"

#include "json/file.h"

namespace torvane::project {

Result<ProjectMetadata> read_project_metadata(const Path& folder) {
  constexpr uint64_t kLargest = 16 << 20;  // lists read that of every project
  return json::read_file<ProjectMetadata>(folder / "project.json", kLargest);
}

}  // namespace torvane::project
