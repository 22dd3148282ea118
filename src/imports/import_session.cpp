#include "imports/import_session.h"

#include "imports/model_files.h"
#include "platform/files.h"
#include "project/metadata_file.h"
#include "project/working_folders.h"

namespace torvane::imports {
namespace {

using project::ProjectMetadata;

constexpr const char* kOwnCopy = "cache/model.ply";  // in its project

// The user may open what was exported there.
bool lies_in_project(const Path& file) {
  for (Path folder = file.parent_path(); folder.has_relative_path(); folder = folder.parent_path())
    if (project::read_project_metadata(folder)) return true;
  return false;
}

std::unexpected<Error> other_count() { return fail("转换后的 Gaussian 数量与源模型不一致"); }

}  // namespace

void ImportSession::discard() const {
  if (!installed) (void)platform::remove_tree(staging);
}

Path ImportSession::own_copy() const { return staging / kOwnCopy; }

bool ImportSession::needs_copy() const {
  return !model.direct_ply || robbed || lies_in_project(model.path);
}

Result<Path> ImportSession::find_file(std::string name) const {
  if (name.empty()) return model.path;
  std::ranges::replace(name, '\\', '/');
  const Path folder = model.path.parent_path();
  for (const Path& file : model.files)
    if (file.lexically_relative(folder) == name || (!name.contains('/') && file.filename() == name))
      return file;
  return fail("导入文件不在已授权清单中");
}

Result<> ImportSession::finish_own_copy(uint64_t splat_count) const {
  if (!needs_copy()) return {};
  if (model.direct_ply) return platform::copy_new(model.path, own_copy(), cancel);
  const auto splats = TRY(open_plain_ply(own_copy()));
  return splat_count == 0 || splats.header().vertex_count == splat_count ? Result<>()
                                                                         : other_count();
}

Result<ProjectMetadata> ImportSession::describe() const {
  const bool in_place = !needs_copy();
  const auto splats = TRY(open_plain_ply(in_place ? model.path : own_copy()));
  auto fingerprint = TRY(fingerprint_model_files(model.files, cancel));
  const Time time = now();
  const std::optional<Path> copy = in_place ? std::nullopt : std::optional<Path>(kOwnCopy);
  return ProjectMetadata{
      .app_id = std::string(project::kAppId),
      .id = platform::random_uuid(),
      .name = project.filename().native(),
      .created_at = time,
      .started_at = time,
      .completed_at = time,
      .duration_ms = 0,
      .status = ProjectSummaryStatus::kCompleted,
      .source_path = model.path,
      .input_type = ProjectInputType::kImages,
      .quality = Quality::kBalanced,
      .project_path = project,
      .output = project::ProjectOutput{.final_ply = in_place ? model.path : project / *copy,
                                       .file_size = splats.size(),
                                       .splat_count = splats.header().vertex_count},
      .imported = project::ImportedProjectProvenance{.source_model_path = model.path,
                                                     .source_format = model.format,
                                                     .source_fingerprint = std::move(fingerprint),
                                                     .canonical_model_path = copy}};
}

Result<ProjectMetadata> ImportSession::give_model_back() const {
  const auto splats = TRY(open_plain_ply(own_copy()));
  const auto& lost = robbed->metadata.output;
  // The edits would be another model's.
  if (lost && splats.header().vertex_count != lost->splat_count) return other_count();
  const Path copy = project / kOwnCopy;
  TRY(platform::create_folders(copy.parent_path()));
  TRY(project::resolve_in_project(project, copy.parent_path()));
  TRY(platform::install(own_copy(), copy));
  const auto record = [&](ProjectMetadata& metadata) -> Result<> {
    metadata.imported->canonical_model_path = kOwnCopy;
    if (metadata.output) metadata.output->file_size = splats.size();
    return {};
  };
  return project::update_project_metadata(project, robbed->id, record);
}

}  // namespace torvane::imports
