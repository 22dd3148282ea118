#include "project/catalog.h"

#include "base/failure_name.h"
#include "project/document.h"
#include "project/folders.h"

namespace torvane::project {
namespace {

struct ProjectIndex {
  uint32_t schema_version = 1;
  std::vector<ProjectIndexEntry> projects;
  static const json::Type& json();
};
JSON_RECORD(ProjectIndex, defaulted("schemaVersion", &ProjectIndex::schema_version),
            defaulted("projects", &ProjectIndex::projects));

Result<ProjectIndex> load(const Path& folder) {
  auto index = json::read_file<ProjectIndex>(folder / "project-index.json");
  if (!index && index.error().is_not_found()) return ProjectIndex{};
  return index;
}

}  // namespace

JSON_RECORD(ProjectIndexEntry, required("id", &ProjectIndexEntry::id),
            required("path", &ProjectIndexEntry::path));

Result<std::vector<ProjectIndexEntry>> load_project_index() {
  return TRY(load(TRY(app_data_dir()))).projects;
}

Result<ProjectIndexEntry> find_index_entry(const Uuid& id) {
  const auto entries = TRY(load_project_index());
  const auto entry = std::ranges::find(entries, id, &ProjectIndexEntry::id);
  if (entry == entries.end()) return fail(FailureName::kUnknownProject, "项目索引中不存在该项目");
  return *entry;
}

Result<> update_project_index(
    const std::function<Result<bool>(std::vector<ProjectIndexEntry>&)>& change) {
  static std::mutex mutex;
  const Path folder = TRY(app_data_dir());
  const DocumentLock lock = TRY(DocumentLock::take(mutex, folder / "project-index.lock"));
  ProjectIndex index = TRY(load(folder));
  if (!TRY(change(index.projects))) return {};
  return save_json_document(folder / "project-index.json", index);
}

Result<> upsert_indexed_project(const Uuid& id, const Path& folder) {
  return update_project_index([&](std::vector<ProjectIndexEntry>& entries) {
    const auto entry = std::ranges::find(entries, id, &ProjectIndexEntry::id);
    if (entry == entries.end()) {
      entries.push_back({id, folder});
    } else if (entry->path == folder) {
      return false;
    } else {
      entry->path = folder;
    }
    return true;
  });
}

}  // namespace torvane::project
