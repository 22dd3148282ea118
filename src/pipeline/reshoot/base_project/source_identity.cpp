#include <set>

#include "base/failure_name.h"
#include "base/sha256.h"
#include "media/files_identity.h"
#include "media/working_images.h"
#include "pipeline/reshoot/base_project/base_project.h"
#include "platform/files.h"
#include "project/catalog.h"
#include "project/project_model.h"
#include "reconstruction/colmap/model_files.h"

namespace torvane::pipeline {
namespace {

Result<> add_state_of(const Path& file, Sha256& digest) {
  const auto status = TRY(platform::file_status(file));
  digest.add_number(status.size);
  digest.add_number(static_cast<unsigned __int128>(status.modified.time_since_epoch().count()));
  return {};
}

Result<> add_pictures(const ValidatedBaseProject& source, const Path& folder, Sha256& digest) {
  for (const std::string& name : std::set<std::string>(source.names.begin(), source.names.end())) {
    digest.add(name);
    TRY(add_state_of(TRY(reconstruction::resolve_contained_file(folder, name)), digest));
    const Path mask = media::mask_path(source.masks, name);
    if (platform::is_file(mask)) TRY(add_state_of(mask, digest));
  }
  return {};
}

}  // namespace

Result<std::string> compute_base_project_identity(const ValidatedBaseProject& source) {
  Sha256 digest;
  digest.add(TRY(platform::read_file(source.paths.project_file)));
  digest.add(source.metadata.imported ? "external-colmap-source-v1"
                                      : TRY(platform::read_file(source.paths.state_file)));
  if (source.shared_frames_identity) {
    digest.add("legacy-shared-frames");
    digest.add(*source.shared_frames_identity);
  }
  std::vector<Path> files = TRY(reconstruction::locate_colmap_model_files(source.sparse_model));
  files.push_back(source.database);
  files.push_back(project::project_final_ply_path(source.paths.root, source.metadata));
  for (const Path& file : files) {
    digest.add(shown(file));
    TRY(add_state_of(file, digest));
  }
  for (const Path& folder : {source.frames, source.colmap_frames})
    TRY(add_pictures(source, folder, digest));
  if (platform::path_exists(source.masks))
    digest.add(TRY(media::compute_image_folder_identity(source.masks)));
  return digest.hex();
}

std::unexpected<Error> base_project_changed_error() {
  return fail(named(FailureName::kChangedSourceProject,
                    Error::coded("INPUT_CHANGED", "原项目已发生变化，请重新分析后再生成")));
}

std::unexpected<Error> base_project_gone_error(const Path& project) {
  return fail(named(FailureName::kNoSourceProject,
                    Error::message("原项目已被删除或移动，无法向它添加素材").about(project)));
}

Result<> check_base_project_exists(const Uuid& project_id, const Path& project) {
  const auto entries = TRY(project::load_project_index());
  const auto entry = std::ranges::find(entries, project_id, &project::ProjectIndexEntry::id);
  if (entry == entries.end()) return base_project_gone_error(project);
  return platform::path_exists(entry->path) ? Result<>() : base_project_gone_error(entry->path);
}

}  // namespace torvane::pipeline
