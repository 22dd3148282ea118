#include "commands/models/preview.h"

#include "base/failure_name.h"
#include "base/sha256.h"
#include "json/record.h"
#include "pipeline/publication/transaction.h"
#include "pipeline/state/run_documents.h"
#include "platform/random.h"
#include "platform/user_folders.h"
#include "project/project_model.h"
#include "reconstruction/splats/deletion_bitmap.h"
#include "reconstruction/splats/export_view.h"
#include "reconstruction/splats/file_range.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::commands {
namespace {

using reconstruction::GaussianEditing;

void remove_staged_files(Services& services, const PreviewSession& session) {
  for (const Path& file : session.staged) {
    services.assets.forbid(file);
    (void)platform::remove_file(file);
  }
  std::error_code ignored;  // a folder stays while somebody else has put something there
  for (const Path& file : session.staged) std::filesystem::remove(file.parent_path(), ignored);
}

void end_preview(Services& services) {
  std::optional<PreviewSession> session;
  {
    std::lock_guard lock(services.models.sessions);
    session = std::exchange(services.models.preview, std::nullopt);
  }
  if (session) remove_staged_files(services, *session);
}

bool is_real_folder(const Path& path) {
  const auto status = platform::link_status(path);
  return status && status->is_folder();
}

// Where `work` leads to another disk, others may keep things there.
Path staging_folder(const Path& project) {
  const Path work = project / "work";
  return platform::path_exists(work) && !is_real_folder(work) ? project / ".preview"
                                                              : work / "preview";
}

// What a crash has left of earlier previews and exports.
void remove_leftovers(const Path& project) {
  const Path staged = staging_folder(project);
  if (is_real_folder(staged)) platform::remove_abandoned(staged, "preview-");
  platform::remove_abandoned(project, ".torvane-", ".tmp");
}

// Files that were staged for the page and go again, unless they become those of a session.
class Staging {
 public:
  Staging(Services& services, const Path& project)
      : services_(services), folder_(staging_folder(project)) {}
  ~Staging() {
    if (!session.staged.empty()) remove_staged_files(services_, session);
  }

  // A second name of the model, which needs no space.
  Result<Path> stage_model(const Path& model) {
    return stage(folder_, ".ply", [&](const Path& file) {
      return platform::link_or_copy_new(model, file, services_.closing);
    });
  }
  // In the system's folder for temporary files where the project's can't be written to.
  Result<Path> stage_deletions(const std::string& bitmap) {
    const auto write = [&](const Path& file) { return platform::write_new_file(file, bitmap); };
    if (const auto staged = stage(folder_, ".mask.bin", write)) return staged;
    std::error_code none;
    const Path apart = std::filesystem::temp_directory_path(none) /
                       fmt::format("torvane-{}", platform::random_uuid().text());
    TRY(platform::create_private_folder(apart));
    return stage(apart, ".mask.bin", write);
  }

  PreviewSession session;

 private:
  Result<Path> stage(const Path& folder, std::string_view ending,
                     const std::function<Result<>(const Path&)>& make) {
    TRY(platform::create_folders(folder));
    if (!is_real_folder(folder)) return fail(Error::unsupported_path(folder));
    const Path file = folder / fmt::format("preview-{}{}", platform::random_uuid().text(), ending);
    session.staged.push_back(file);
    TRY(make(file));
    services_.assets.allow(file);
    return file;
  }

  Services& services_;
  const Path folder_;
};

// What is asked for beyond the end is not there.
constexpr uint64_t kMostAtOnce = reconstruction::ExportView::kMaximumRead;

std::unexpected<Error> damaged_edits(const Error& error) {
  return fail(
      FailureName::kDamagedEdits,
      fmt::format("Gaussian 编辑数据已损坏或与源文件不兼容：{}。可在预览中重置编辑状态后恢复。",
                  error.text()));
}

bool has_true_scale(const Uuid& id, const Path& project) {
  const auto state = pipeline::load_pipeline_state(project::build_project_paths(id, project));
  return state && state->gps && state->gps->has_true_scale;
}

}  // namespace

JSON_RECORD(GaussianPreview, required("projectId", &GaussianPreview::project_id),
            required("modelPath", &GaussianPreview::model_path),
            nullable("assetPath", &GaussianPreview::asset_path),
            required("format", &GaussianPreview::format),
            required("fileSize", &GaussianPreview::file_size),
            required("splatCount", &GaussianPreview::splat_count),
            nullable("transform", &GaussianPreview::transform),
            nullable("editing", &GaussianPreview::editing),
            nullable("editMaskAssetPath", &GaussianPreview::edit_mask_asset_path),
            nullable("readToken", &GaussianPreview::read_token),
            nullable("referenceView", &GaussianPreview::reference_view),
            nullable("referenceViewUnavailable", &GaussianPreview::reference_view_unavailable),
            nullable("photographed", &GaussianPreview::photographed),
            required("standsUpright", &GaussianPreview::stands_upright));
JSON_RECORD(PreviewChunk, optional("previewToken", &PreviewChunk::preview_token),
            optional("offset", &PreviewChunk::offset), optional("length", &PreviewChunk::length));

Result<GaussianPreview> prepare_gaussian_preview(Services& services, const OneProject& request) {
  std::lock_guard operation(services.models.operation);
  if (services.models.keeps_shown()) return fail("导出期间不能重新加载或切换预览项目");
  const Uuid id = TRY(read_project_id(request.project_id));

  std::lock_guard reading(services.models.model);
  // A generation that goes on publishes a lost model again.
  const auto report_loss = [&](const Error& error) {
    if (error.kind() == Error::Kind::kDamaged)
      (void)services.tasks.report_lost_models({{id, error}});
  };
  const auto resolved = project::resolve_preview_model(id);
  if (!resolved) report_loss(resolved.error());
  const project::PreviewModel source = TRY(resolved);
  const auto checked = reconstruction::check_brush_output_ply(source.model);
  if (!checked && !source.metadata.imported) report_loss(project::lost_model_error(source.model));
  const auto model = TRY(checked);
  TRY(reconstruction::validate_gaussian_transform(source.metadata.transform));
  const auto editing =
      reconstruction::validate_gaussian_editing(source.metadata.editing, model.splat_count);
  if (!editing) return damaged_edits(editing.error());
  std::optional<std::string> deleted;
  if (editing->deleted_count > 0) {
    auto bitmap = reconstruction::read_deletion_bitmap(source.folder, *editing);
    if (!bitmap) return damaged_edits(bitmap.error());
    deleted = *std::move(bitmap);
  }

  end_preview(services);
  GaussianPreview preview{.project_id = id.text(),
                          .model_path = source.model,
                          .file_size = model.file_size,
                          .splat_count = model.splat_count,
                          .transform = source.metadata.transform,
                          .editing = *editing};
  if (!services.models.exports(id)) remove_leftovers(source.folder);
  Staging staging(services, source.folder);
  staging.session.project_id = id;
  const auto read_in_pieces = [&](const Path& file, const platform::FileStamp& stamp) {
    preview.read_token = staging.session.read_token = platform::random_uuid();
    staging.session.external_model = file;
    staging.session.external_stamp = stamp;
  };
  if (const auto& external = source.external_source)
    read_in_pieces(external->path, external->stamp);
  else if (auto staged = staging.stage_model(source.model))
    preview.asset_path = *std::move(staged);
  else  // the disk is full or can only be read, and the model may be wanted just for that
    read_in_pieces(source.model, {.size = model.file_size});
  if (deleted) preview.edit_mask_asset_path = TRY(staging.stage_deletions(*deleted));
  const bool imported = source.metadata.imported.has_value();
  if (auto view = reconstruction::compute_reference_view(source.folder, imported))
    preview.reference_view = *std::move(view);
  else
    preview.reference_view_unavailable = view.error();
  preview.stands_upright = !imported && has_true_scale(id, source.folder);
  if (!imported) preview.photographed = reconstruction::find_photographed(source.folder);
  if (preview.photographed && preview.stands_upright) preview.photographed->up = {0, -1, 0};

  std::lock_guard lock(services.models.sessions);
  services.models.preview = std::exchange(staging.session, {});
  return preview;
}

Result<Bytes> read_gaussian_preview_chunk(Services& services, const PreviewChunk& chunk) {
  if (!chunk.preview_token) return fail("Gaussian 预览读取令牌无效");
  if (!chunk.offset) return fail("Gaussian 预览读取偏移无效");
  PreviewSession session;
  {
    std::lock_guard lock(services.models.sessions);
    const auto& preview = services.models.preview;
    if (!preview || preview->read_token != chunk.preview_token)
      return fail("Gaussian 预览读取会话已结束");
    session = *preview;
  }
  const uint64_t length = std::min(chunk.length.value_or(kMostAtOnce), kMostAtOnce);
  if (length == 0 || *chunk.offset >= session.external_stamp.size)
    return fail("Gaussian 预览读取范围无效");
  return Bytes{TRY(reconstruction::read_file_range(session.external_model, *chunk.offset, length,
                                                   session.external_stamp))};
}

Result<bool> is_model_as_published(Services& services, const OneProject& request) {
  const auto source = TRY(project::resolve_preview_model(TRY(read_project_id(request.project_id))));
  const auto published = TRY(pipeline::load_publication_transaction(source.folder));
  if (!published || !published->output_sha256 || source.metadata.imported) return true;
  return TRY(sha256_file(source.model, services.closing)) == *published->output_sha256;
}

Result<> release_gaussian_preview(Services& services, const OneProject& request) {
  std::lock_guard operation(services.models.operation);
  return close_preview(services, TRY(read_project_id(request.project_id)));
}

Result<> close_preview(Services& services, const Uuid& project_id) {
  OpenModels& models = services.models;
  std::shared_ptr<ExportSession> exporting;
  {
    std::lock_guard lock(models.sessions);
    if (models.edit_save && models.edit_save->project_id == project_id) models.edit_save.reset();
    if (models.exporting && !models.exporting->committing) exporting = models.exporting;
  }
  if (exporting && exporting->project_id == project_id && !exporting->for_agent)
    TRY(models.cancel_export(exporting->kind, exporting->export_id));
  if (models.shows(project_id)) end_preview(services);
  return {};
}

void close_models(Services& services) {
  std::unique_lock lock(services.models.sessions);
  const auto exporting = services.models.exporting;
  lock.unlock();
  if (exporting) (void)services.models.cancel_export(exporting->kind, exporting->export_id);
  end_preview(services);
}

}  // namespace torvane::commands
