#include "imports/gaussian_imports.h"

#include "base/failure_name.h"
#include "base/text.h"
#include "imports/import_session.h"
#include "imports/model_files.h"
#include "platform/files.h"
#include "platform/random.h"
#include "project/app_settings.h"
#include "project/catalog.h"
#include "project/document.h"
#include "project/folders.h"
#include "project/project_model.h"
#include "project/projects_root.h"
#include "reconstruction/splats/file_range.h"

namespace torvane::imports {
namespace {

using namespace std::chrono_literals;
using project::ProjectMetadata;

constexpr uint64_t kChunk = 1'024'000;
constexpr std::string_view kStaging = ".import-";

void forget_old(auto& selections) {
  const auto now = std::chrono::steady_clock::now();
  std::erase_if(selections, [&](const auto& entry) { return now - entry.second.time > 10min; });
}

bool is_blank(std::string_view text) {
  while (is_white_space(first_characters(text, 1)))
    text.remove_prefix(first_characters(text, 1).size());
  return text.empty();
}

std::unexpected<Error> over() { return fail("Gaussian 导入会话不存在或已结束"); }

}  // namespace

Uuid GaussianImports::select(const Path& picked) {
  std::lock_guard lock(mutex_);
  forget_old(selections_);
  const Uuid id = platform::random_uuid();
  selections_[id] = {std::chrono::steady_clock::now(), picked};
  return id;
}

Result<Path> GaussianImports::selected(const Uuid& selection_id, std::string_view when_gone) {
  std::lock_guard lock(mutex_);
  forget_old(selections_);
  const auto selection = selections_.find(selection_id);
  if (selection == selections_.end()) return fail(std::string(when_gone));
  return selection->second.picked;
}

Result<std::pair<Uuid, FoundModels>> GaussianImports::probe(const Uuid& selection_id,
                                                            const CancelToken& cancel) {
  const Path picked = TRY(selected(selection_id, "导入选择已失效，请重新选择模型"));
  FoundModels found = TRY(scan_for_models(picked, cancel));
  std::lock_guard lock(mutex_);
  const Uuid id = platform::random_uuid();
  probes_[id] = found;
  return std::pair(id, std::move(found));
}

Result<BegunImport> GaussianImports::begin(const BeginGaussianImportRequest& request) {
  if (request.colmap_id) return fail(Error::of(Error::Kind::kColmapDisabled));
  std::lock_guard lock(mutex_);
  const auto session = std::make_shared<ImportSession>();
  session->no_generations = TRY(hold_all_others());
  const auto probe = probes_.find(request.probe_id);
  if (probe == probes_.end()) return fail("导入分析已失效，请重新选择模型");
  const FoundModels& found = probe->second;
  const auto model = std::ranges::find(found.models, request.model_id, &FoundModel::id);
  if (model == found.models.end()) return fail("导入模型令牌无效");
  if (model->problem) return fail(*model->problem);

  const Path root = TRY(project::load_app_settings()).projects_root;
  TRY(project::prepare_projects_root(root));
  TRY(project::prepare_project_directory(root));
  const std::string& name =
      is_blank(request.project_name) ? found.suggested_name : request.project_name;
  session->model = *model;
  return open(session, project::unique_child_path(root, project::project_folder_name(name)));
}

Result<BegunImport> GaussianImports::begin_restoration(const Uuid& project_id,
                                                       const CancelToken& cancel) {
  auto project = TRY(project::load_indexed_project(project_id));
  const auto lost = project::resolve_preview_model(project_id);
  if (lost) return over();  // it has its model again
  if (!is_named(lost.error(), FailureName::kLostImport) ||
      project::is_used_in_place(project.metadata))
    return fail(lost.error());
  const auto& imported = *project.metadata.imported;
  const auto found = scan_for_models(imported.source_model_path, cancel);
  const auto fingerprint =
      found ? fingerprint_model_files(found->models.at(0).files, cancel) : fail(found.error());
  TRY(cancel.check());
  if (!fingerprint || fingerprint->sha256 != imported.source_fingerprint.sha256)
    return fail(project::lost_source_error());

  std::lock_guard lock(mutex_);
  const auto session = std::make_shared<ImportSession>();
  session->no_generations = TRY(hold_all_others());
  session->model = found->models[0];
  const Path folder = project.folder;
  session->robbed = std::move(project);
  return open(session, folder);
}

Result<std::shared_ptr<const void>> GaussianImports::hold_all_others() const {
  if (session_) return fail("已有 Gaussian 导入正在进行");
  auto no_generations = hold_generations_();
  if (no_generations) return *std::move(no_generations);
  const ServiceError& refusal = no_generations.error();
  if (refusal.code != "TASK_BUSY") return fail(refusal.message);
  return fail(FailureName::kGenerationRuns, refusal.message);
}

Result<BegunImport> GaussianImports::open(std::shared_ptr<ImportSession> session,
                                          const Path& folder) {
  const Path root = folder.parent_path();
  platform::remove_abandoned(root, kStaging, ".tmp");
  session->project = folder;
  session->staging = root / fmt::format("{}{}.tmp", kStaging, platform::random_uuid().text());
  TRY(platform::create_folders(session->own_copy().parent_path()));
  session_ = std::move(session);
  return BegunImport{session_->id, session_->model};
}

std::shared_ptr<ImportSession> GaussianImports::find(const Uuid& import_id) {
  std::lock_guard lock(mutex_);
  return session_ && session_->id == import_id ? session_ : nullptr;
}

Result<std::string> GaussianImports::read(const Uuid& import_id, const std::string& file,
                                          uint64_t offset, uint64_t length) {
  const auto session = find(import_id);
  if (!session) return over();
  TRY(session->cancel.check());
  return reconstruction::read_file_range(TRY(session->find_file(file)), offset,
                                         std::min(length, kChunk));
}

Result<uint64_t> GaussianImports::write(const Uuid& import_id, std::optional<uint64_t> offset,
                                        std::string_view bytes) {
  if (bytes.size() > kChunk) return fail("导入写入必须使用不超过 1 MiB 的原始二进制分块");
  const auto session = find(import_id);
  if (!session) return over();
  std::lock_guard step(session->step);
  TRY(session->cancel.check());
  if (session->completing) return over();
  if (!offset) return fail("导入写入偏移无效");
  if (*offset != session->written) return fail("导入转换分块顺序无效");
  if (session->written == 0) {
    TRY(platform::remove_file(session->own_copy()));
    TRY(platform::write_new_file(session->own_copy(), ""));
  }
  // A piece that fails half-way is written over by the next try.
  TRY(reconstruction::write_file_bytes(session->own_copy(), bytes, session->written));
  return session->written += bytes.size();
}

Result<pipeline::ProjectSummary> GaussianImports::complete(
    const CompleteGaussianImportRequest& request) {
  const auto session = find(request.import_id);
  if (!session) return over();
  std::lock_guard step(session->step);
  if (std::exchange(session->completing, true)) return over();

  const auto finish = [&]() -> Result<pipeline::ProjectSummary> {
    TRY(session->cancel.check());
    if (request.model && equal_ignoring_case(*request.model, "2dgs"))
      return fail("暂不支持 2D Gaussian Splatting 模型");
    if (request.sh_bands > 3) return fail("Gaussian 模型包含暂不支持的 SH 阶数");
    TRY(session->finish_own_copy(request.splat_count));
    if (session->robbed)
      return pipeline::build_project_summary(TRY(session->give_model_back()), session->project);
    // Another program may have taken the name meanwhile.
    session->project =
        project::unique_child_path(session->project.parent_path(), session->project.filename());
    const ProjectMetadata metadata = TRY(session->describe());
    TRY(project::save_json_document(session->staging / "project.json", metadata));
    auto summary = TRY(pipeline::build_project_summary(metadata, session->staging));
    TRY(session->cancel.check());
    TRY(platform::install_new(session->staging, session->project));
    session->staging = session->project;  // goes if the catalog can't be saved
    TRY(session->cancel.check());
    TRY(project::upsert_indexed_project(metadata.id, session->project));
    session->installed = true;
    return pipeline::build_project_summary(metadata, session->project);
  };
  auto summary = finish();
  std::lock_guard lock(mutex_);
  if (session_ == session) session_.reset();
  return summary;
}

void GaussianImports::cancel(const Uuid& import_id) {
  const auto session = find(import_id);
  if (!session) return;
  session->cancel.cancel();
  std::lock_guard step(session->step);  // whoever still writes ends first
  session->discard();                   // at once: the program itself may be about to end
  std::lock_guard lock(mutex_);
  if (session_ == session) session_.reset();
}

void GaussianImports::cancel_running() {
  std::unique_lock lock(mutex_);
  const auto session = session_;
  lock.unlock();
  if (session) cancel(session->id);
}

ServiceResult<> GaussianImports::check_none_runs(const char* words) {
  std::lock_guard lock(mutex_);
  return session_ ? fail("TASK_BUSY", words) : ServiceResult<>();
}

Result<pipeline::ProjectSummary> GaussianImports::relink(const Uuid& project_id,
                                                         const Uuid& selection_id,
                                                         const CancelToken& cancel) {
  const auto project = TRY(project::load_indexed_project(project_id));
  if (!project.metadata.imported) return fail("该项目不是外部导入项目");
  const Path picked =
      TRY(platform::real_path(TRY(selected(selection_id, "重新定位选择已失效，请重新选择文件"))));
  const auto found = TRY(fingerprint_model_files(TRY(collect_sog_files(picked)), cancel));
  const auto& recorded = project.metadata.imported->source_fingerprint;
  if (found.sha256 != recorded.sha256 || found.file_size != recorded.file_size)
    return fail("所选文件与原导入模型的指纹不一致");
  const auto relink = [&](ProjectMetadata& metadata) -> Result<> {
    metadata.schema_version = ProjectMetadata::kCurrentSchema;
    metadata.source_path = metadata.imported->source_model_path = picked;
    metadata.imported->source_fingerprint.modified_ms = found.modified_ms;
    if (!metadata.imported->canonical_model_path && metadata.output)
      metadata.output->final_ply = picked;
    return {};
  };
  TRY(project::update_project_metadata(project.folder, project_id, relink));
  return TRY(pipeline::load_project_summary(project_id)).summary;
}

}  // namespace torvane::imports
