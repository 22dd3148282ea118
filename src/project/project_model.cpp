#include "project/project_model.h"

#include "base/failure_name.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::project {
namespace {

// The folder is the user's to fill, so a link in it may lead anywhere.
bool is_file_inside(const Path& path, const Path& folder) {
  const auto real = platform::real_path(path), root = platform::real_path(folder);
  return real && root && is_inside(*real, *root) && platform::is_file(*real);
}

}  // namespace

Error lost_model_error(const Path& model) {
  const Error error = Error::damaged("完成记录与 final.ply 不一致，可以继续任务以修复结果");
  return reconstruction::check_brush_output_ply(model) ? named(FailureName::kForeignModel, error)
                                                       : error;
}

bool is_used_in_place(const ProjectMetadata& metadata) {
  return metadata.imported && !metadata.imported->canonical_model_path;
}

Path project_final_ply_path(const Path& folder, const ProjectMetadata& metadata) {
  if (is_used_in_place(metadata)) return metadata.imported->source_model_path;
  if (metadata.imported) return folder / *metadata.imported->canonical_model_path;
  if (metadata.output && !metadata.output->final_ply.empty()) {
    const Path recorded = folder / metadata.output->final_ply;
    if (is_inside(recorded, folder)) return recorded;
  }
  const Path usual = folder / "final.ply", older = folder / "output/final.ply";
  return !platform::path_exists(usual) && platform::path_exists(older) ? older : usual;
}

bool model_agrees_with_record(const Path& folder, const ProjectMetadata& metadata) {
  const auto status = platform::file_status(project_final_ply_path(folder, metadata));
  return status && status->is_regular() &&
         (!metadata.output || status->size == metadata.output->file_size);
}

bool external_source_is_unchanged(const ImportedProjectProvenance& imported) {
  const ExternalFileFingerprint& recorded = imported.source_fingerprint;
  const auto status = platform::file_status(imported.source_model_path);
  return status && status->is_regular() &&
         status->matches({recorded.file_size, recorded.modified_ms});
}

Error lost_source_error() {
  return named(FailureName::kLostImport,
               Error::message("外部 Gaussian 源文件不可用或已发生变化，请重新定位文件"));
}

Result<PreviewModel> resolve_preview_model(const Uuid& id) {
  auto project = TRY(load_indexed_project(id));
  const ProjectMetadata& metadata = project.metadata;
  if (metadata.status != ProjectSummaryStatus::kCompleted) return fail("只有已完成的项目可以预览");

  const Path model = project_final_ply_path(project.folder, metadata);
  std::optional<ExternalSource> external;
  if (is_used_in_place(metadata)) {
    const ExternalFileFingerprint& recorded = metadata.imported->source_fingerprint;
    if (!external_source_is_unchanged(*metadata.imported)) return fail(lost_source_error());
    external = ExternalSource{model, {recorded.file_size, recorded.modified_ms}};
  } else {
    if (platform::path_exists(model) && !is_file_inside(model, project.folder))
      return fail("项目模型路径无效");
    if (!model_agrees_with_record(project.folder, metadata)) {
      const Error lost = lost_model_error(model);
      const bool can_be_copied = metadata.imported && !is_named(lost, FailureName::kForeignModel);
      return fail(can_be_copied ? named(FailureName::kLostImport, lost) : lost);
    }
  }
  return PreviewModel{project.folder, model, std::move(project.metadata), std::move(external)};
}

Path unfinished_export(const Path& folder, const Uuid& export_id) {
  return folder / fmt::format(".torvane-model-{}.encoded.tmp", export_id.text());
}

}  // namespace torvane::project
