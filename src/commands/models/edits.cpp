#include "commands/models/edits.h"

#include "json/record.h"
#include "platform/random.h"
#include "project/project_model.h"
#include "reconstruction/splats/cleanup.h"
#include "reconstruction/splats/deletion_bitmap.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::commands {
namespace {

using project::PreviewModel;
using project::ProjectMetadata;
using reconstruction::GaussianEditing;

uint64_t next_revision(uint64_t revision) {
  return std::max(revision, revision + 1);  // the largest one stays
}

Result<> save(const PreviewModel& model, const std::function<void(ProjectMetadata&)>& change) {
  const auto apply = [&](ProjectMetadata& metadata) -> Result<> {
    change(metadata);
    metadata.schema_version = ProjectMetadata::kCurrentSchema;
    return {};
  };
  TRY(project::update_project_metadata(model.folder, model.metadata.id, apply));
  return {};
}

// The bitmap first, then the document that names it: whatever happens in between, the project has
// the old edits or the new ones.
Result<> save_revision(const PreviewModel& model, const GaussianEditing& editing,
                       std::string_view bitmap) {
  const Path file = TRY(reconstruction::write_deletion_bitmap(model.folder, editing.revision,
                                                              editing.source_splat_count, bitmap));
  const auto saved = save(model, [&](ProjectMetadata& metadata) { metadata.editing = editing; });
  if (!saved) {
    (void)platform::remove_file(file);
    return saved;
  }
  reconstruction::prune_deletion_bitmaps(model.folder, editing.revision);
  return {};
}

void drop_edit_save(OpenModels& models) {
  std::lock_guard lock(models.sessions);
  models.edit_save.reset();
}

}  // namespace

JSON_RECORD(BeginEditSave, required("projectId", &BeginEditSave::project_id),
            required("editState", &BeginEditSave::edit_state));
JSON_RECORD(BegunEditSave, required("editId", &BegunEditSave::edit_id),
            required("expectedMaskBytes", &BegunEditSave::expected_mask_bytes));
JSON_RECORD(CommitEditSave, optional("editId", &CommitEditSave::edit_id));
JSON_RECORD(ApplyCleanup, required("projectId", &ApplyCleanup::project_id),
            optional("strength", &ApplyCleanup::strength));
JSON_RECORD(AppliedCleanup, required("editing", &AppliedCleanup::editing),
            required("mask", &AppliedCleanup::mask));
JSON_RECORD(SaveTransform, required("projectId", &SaveTransform::project_id),
            required("transform", &SaveTransform::transform));

Result<BegunEditSave> begin_gaussian_edit_save(Services& services, const BeginEditSave& request) {
  const Uuid id = TRY(read_project_id(request.project_id));
  OpenModels& models = services.models;
  std::lock_guard operation(models.operation);
  TRY(models.check_no_model_export(id));
  const PreviewModel model = TRY(project::resolve_preview_model(id));
  const auto found = TRY(reconstruction::check_brush_output_ply(model.model));
  const GaussianEditing saved =
      TRY(reconstruction::validate_gaussian_editing(model.metadata.editing, found.splat_count));
  const auto& draft = request.edit_state;
  if (saved.revision != draft.base_revision)
    return fail(fmt::format("Gaussian 编辑状态已更新（当前修订 {}，提交基于 {}），请重新加载后再试",
                            saved.revision, draft.base_revision));
  if (draft.crop) TRY(reconstruction::validate_gaussian_crop(*draft.crop));
  if (!models.shows(id)) return fail("项目当前未在预览中打开，无法保存编辑");

  std::lock_guard lock(models.sessions);
  if (models.edit_save) return fail("已有 Gaussian 编辑正在保存");
  models.edit_save = {.edit_id = platform::random_uuid(),
                      .project_id = id,
                      .crop = draft.crop,
                      .base_revision = saved.revision,
                      .splat_count = found.splat_count};
  return BegunEditSave{models.edit_save->edit_id,
                       reconstruction::deletion_bitmap_size(found.splat_count)};
}

Result<GaussianEditing> commit_gaussian_edit_save(Services& services, const CommitEditSave& request,
                                                  std::string_view bitmap) {
  if (!request.edit_id) return fail("Gaussian 编辑保存令牌无效");
  OpenModels& models = services.models;
  std::lock_guard saving(models.model);
  EditSaveSession session;
  {
    std::lock_guard lock(models.sessions);
    if (!models.edit_save || models.edit_save->edit_id != *request.edit_id)
      return fail("Gaussian 编辑保存会话不存在或已结束");
    session = *std::exchange(models.edit_save, std::nullopt);
  }
  if (bitmap.size() != reconstruction::deletion_bitmap_size(session.splat_count))
    return fail("Gaussian 编辑位图长度与源文件不一致");
  const uint64_t deleted =
      TRY(reconstruction::validate_deletion_bitmap(bitmap, session.splat_count));
  const PreviewModel model = TRY(project::resolve_preview_model(session.project_id));
  if (model.metadata.editing.revision != session.base_revision)
    return fail("保存期间编辑状态已发生变化，请重新加载");
  const GaussianEditing editing{.crop = session.crop,
                                .revision = next_revision(session.base_revision),
                                .source_splat_count = session.splat_count,
                                .deleted_count = deleted};
  TRY(save_revision(model, editing, bitmap));
  return editing;
}

Result<GaussianEditing> reset_gaussian_edits(Services& services, const OneProject& request) {
  const Uuid id = TRY(read_project_id(request.project_id));
  std::lock_guard operation(services.models.operation);
  TRY(services.models.check_no_model_export(id));
  drop_edit_save(services.models);
  std::lock_guard saving(services.models.model);
  const PreviewModel model = TRY(project::resolve_preview_model(id));
  const auto found = TRY(reconstruction::check_brush_output_ply(model.model));
  const GaussianEditing none{.source_splat_count = found.splat_count};
  TRY(save(model, [&](ProjectMetadata& metadata) { metadata.editing = none; }));
  (void)reconstruction::remove_deletion_bitmaps(model.folder);
  return none;
}

Result<AppliedCleanup> apply_gaussian_cleanup(Services& services, const ApplyCleanup& request) {
  const Uuid id = TRY(read_project_id(request.project_id));
  std::lock_guard operation(services.models.operation);
  TRY(services.models.check_no_model_export(id));
  drop_edit_save(services.models);
  std::lock_guard saving(services.models.model);
  const PreviewModel model = TRY(project::resolve_preview_model(id));
  const uint64_t count = TRY(reconstruction::check_brush_output_ply(model.model)).splat_count;

  reconstruction::CleanupMask mask{
      .bitmap = std::string(reconstruction::deletion_bitmap_size(count), '\0'),
      .splat_count = count};
  if (request.strength)
    mask = TRY(
        reconstruction::run_background_cleanup(model.model, *request.strength, services.closing));
  if (mask.splat_count != count) return fail("Background cleanup read a different splat count");
  const GaussianEditing editing{.revision = next_revision(model.metadata.editing.revision),
                                .source_splat_count = count,
                                .deleted_count = mask.deleted_count,
                                .cleanup = request.strength};
  TRY(save_revision(model, editing, mask.bitmap));
  return AppliedCleanup{editing, {mask.bitmap.begin(), mask.bitmap.end()}};
}

Result<reconstruction::GaussianTransform> save_gaussian_transform(Services& services,
                                                                  const SaveTransform& request) {
  const Uuid id = TRY(read_project_id(request.project_id));
  TRY(reconstruction::validate_gaussian_transform(request.transform));
  std::lock_guard operation(services.models.operation);
  TRY(services.models.check_no_model_export(id));
  std::lock_guard saving(services.models.model);
  const PreviewModel model = TRY(project::resolve_preview_model(id));
  TRY(save(model, [&](ProjectMetadata& metadata) {
    metadata.transform = request.transform;
    metadata.model = "final.ply";
  }));
  return request.transform;
}

}  // namespace torvane::commands
