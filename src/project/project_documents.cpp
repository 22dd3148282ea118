#include "project/project_documents.h"

#include "project/catalog.h"
#include "project/document.h"
#include "project/metadata_file.h"

namespace torvane::project {

Result<IndexedProject> load_indexed_project(const Uuid& id) {
  const Path folder = TRY(find_index_entry(id)).path;
  auto metadata = TRY(read_verified_metadata(folder, id));
  return IndexedProject{folder, id, std::move(metadata)};
}

Result<ProjectMetadata> read_verified_metadata(const Path& folder, const Uuid& id) {
  auto metadata = TRY(read_project_metadata(folder));
  if (metadata.id != id) return fail("项目身份校验失败，拒绝访问预览文件");
  return metadata;
}

Result<> save_project_metadata(const ProjectPaths& paths, const ProjectMetadata& metadata) {
  return save_json_document(paths.project_file, metadata);
}

Result<ProjectMetadata> update_project_metadata(
    const Path& folder, const Uuid& id, const std::function<Result<>(ProjectMetadata&)>& change) {
  static std::mutex mutex;
  const std::lock_guard lock(mutex);
  ProjectMetadata metadata = TRY(read_verified_metadata(folder, id));
  TRY(change(metadata));
  metadata.schema_version = ProjectMetadata::kCurrentSchema;
  TRY(save_project_metadata(build_project_paths(id, folder), metadata));
  return metadata;
}

}  // namespace torvane::project
