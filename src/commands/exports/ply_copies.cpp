#include "commands/exports/ply_copies.h"

#include "base/failure_name.h"
#include "json/record.h"
#include "platform/random.h"
#include "project/catalog.h"
#include "project/document.h"
#include "project/project_model.h"
#include "reconstruction/splats/edited_file.h"

namespace torvane::commands {
namespace {

using project::PreviewModel;
using reconstruction::ModelEdits;

Result<ModelEdits> edits_of(const PreviewModel& model,
                            const reconstruction::GaussianTransform& transform) {
  return reconstruction::read_model_edits(model.folder, transform, model.metadata.editing,
                                          model.model);
}

bool is_final_ply(const Path& file, const project::ProjectIndexEntry& project) {
  const auto folder = platform::real_path(project.path);
  return folder && (file == *folder / "final.ply" || file == *folder / "output/final.ply");
}

// An existing file gives way only to a whole one, and none is written through a link.
Result<> copy_over(const Path& source, const Path& destination, const CancelToken& cancel) {
  if (const auto there = platform::file_status(destination))
    if (there->same_file(TRY(platform::file_status(source)))) return {};
  const Path temporary = destination.parent_path() /
                         fmt::format(".torvane-{}.ply.tmp", platform::random_uuid().text());
  const auto copy = [&]() -> Result<> {
    TRY(platform::copy_new(source, temporary, cancel));
    return platform::install(temporary, destination);
  };
  const auto copied = copy();
  if (!copied) (void)platform::remove_file(temporary);
  return copied;
}

struct PlyExport : ExportSession {
  explicit PlyExport(const Uuid& project_id) : ExportSession(ExportKind::kModel, project_id) {}
  ~PlyExport() override { (void)platform::remove_file(temporary); }

  Path temporary;
};

Result<ExportedPly> write_transformed(Services& services, PlyExport& session,
                                      const ExportTransformed& request) {
  std::lock_guard reading(services.models.model);
  const PreviewModel model = TRY(project::resolve_preview_model(session.project_id));
  const uint64_t saved = model.metadata.editing.revision;
  if (request.edit_revision.value_or(saved) != saved)
    return fail(fmt::format("编辑状态尚未保存完成（导出请求修订 {}，当前修订 {}）",
                            *request.edit_revision, saved));
  const ModelEdits edits = TRY(edits_of(model, request.transform));
  const auto tell = [&](const auto& step) { services.events.send(kEditExportProgress, step); };
  session.temporary =
      model.folder / fmt::format(".torvane-model-{}.ply.tmp", session.export_id.text());
  const auto written = TRY(reconstruction::write_edited_model(
      model.model, session.temporary, edits, session.cancel,
      reconstruction::edit_export_progress(tell, session.project_id.text())));
  TRY(services.models.begin_finishing(session));
  const Path path = model.folder / "edit.ply";
  TRY(project::run_atomic_publication(session.temporary, path));
  return ExportedPly{path, written.file_size, written.splat_count};
}

}  // namespace

JSON_RECORD(ExportTransformed, required("projectId", &ExportTransformed::project_id),
            required("transform", &ExportTransformed::transform),
            optional("editRevision", &ExportTransformed::edit_revision));
JSON_RECORD(ExportedPly, required("path", &ExportedPly::path),
            required("fileSize", &ExportedPly::file_size),
            required("splatCount", &ExportedPly::splat_count));
JSON_RECORD(ExportPly, required("sourcePath", &ExportPly::source_path),
            required("destinationPath", &ExportPly::destination_path));

Result<std::optional<Path>> prepare_editor_model(Services& services, const OneProject& request) {
  const Uuid id = TRY(read_project_id(request.project_id));
  std::lock_guard reading(services.models.model);
  const PreviewModel model = TRY(project::resolve_preview_model(id));
  const ModelEdits edits = TRY(edits_of(model, model.metadata.transform));
  if (!edits.crop && model.metadata.editing.deleted_count == 0) return std::nullopt;
  const Path target = model.folder / "editor-model.ply";
  TRY(reconstruction::write_edited_model(model.model, target, edits, services.closing));
  services.assets.allow(target);
  return target;
}

Result<ExportedPly> export_transformed_gaussian(Services& services,
                                                const ExportTransformed& request) {
  const Uuid id = TRY(read_project_id(request.project_id));
  TRY(reconstruction::validate_gaussian_transform(request.transform));
  OpenModels& models = services.models;
  const auto session = std::make_shared<PlyExport>(id);
  if (!models.open_export(session)) return fail(FailureName::kExportRuns, "已有导出正在进行");
  auto exported = write_transformed(services, *session, request);
  models.close_export(session->export_id);
  return exported;
}

Result<> export_ply(Services& services, const ExportPly& request) {
  const Path source = TRY(platform::real_path(request.source_path));
  const auto projects = TRY(project::load_project_index());
  const auto holds = [&](const auto& project) { return is_final_ply(source, project); };
  if (source.filename() != "final.ply" || std::ranges::none_of(projects, holds))
    return fail(Error::unsupported_path(request.source_path));
  return copy_over(source, request.destination_path, services.closing);
}

}  // namespace torvane::commands
