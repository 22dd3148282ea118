#include "project/metadata_file.h"

#include "json/file.h"
#include "wording/older_messages.h"

namespace torvane::project {

Result<ProjectMetadata> read_project_metadata(const Path& folder) {
  constexpr uint64_t kLargest = 16 << 20;  // lists read that of every project
  auto metadata = TRY(json::read_file<ProjectMetadata>(folder / "project.json", kLargest));
  if (auto& message = metadata.failure_message)
    wording::take_facts(*message, metadata.failure_facts);
  return metadata;
}

}  // namespace torvane::project
