#include "commands/models/open_models.h"

#include "base/failure_name.h"
#include "platform/random.h"

namespace torvane::commands {

ExportSession::ExportSession(ExportKind kind, const Uuid& project_id)
    : kind(kind), export_id(platform::random_uuid()), project_id(project_id) {}

std::optional<Uuid> OpenModels::shown() {
  std::lock_guard lock(sessions);
  return preview ? std::optional(preview->project_id) : std::nullopt;
}

bool OpenModels::exports(const Uuid& project_id) {
  std::lock_guard lock(sessions);
  return exporting && exporting->project_id == project_id;
}

bool OpenModels::keeps_shown() {
  std::lock_guard lock(sessions);
  return exporting && !exporting->for_agent;
}

std::optional<ExportKind> OpenModels::running_export() {
  std::lock_guard lock(sessions);
  return exporting ? std::optional(exporting->kind) : std::nullopt;
}

Result<> OpenModels::check_no_model_export(const Uuid& project_id) {
  std::lock_guard lock(sessions);
  const bool exports_it = exporting && exporting->kind == ExportKind::kModel &&
                          exporting->project_id == project_id && !exporting->for_agent;
  return exports_it ? fail(FailureName::kExportRuns, "已有导出正在进行") : Result<>();
}

bool OpenModels::open_export(std::shared_ptr<ExportSession> session) {
  std::lock_guard lock(sessions);
  if (exporting) return false;
  exporting = std::move(session);
  return true;
}

void OpenModels::close_export(const Uuid& export_id) {
  std::shared_ptr<ExportSession> closed;  // its files are removed after the lock is
  std::lock_guard lock(sessions);
  if (exporting && exporting->export_id == export_id) closed = std::exchange(exporting, nullptr);
}

bool OpenModels::begin_committing(const std::shared_ptr<ExportSession>& session) {
  std::lock_guard lock(sessions);
  return session && session == exporting && !std::exchange(session->committing, true);
}

Result<> OpenModels::begin_finishing(ExportSession& session) {
  std::lock_guard lock(sessions);
  TRY(session.cancel.check());
  session.finishing = true;
  return {};
}

Result<> OpenModels::cancel_export(ExportKind kind, const Uuid& export_id) {
  const auto session = find_export<ExportSession>(kind, export_id);
  if (!session) return {};
  {
    std::lock_guard lock(sessions);
    if (session->finishing) return fail("模型正在发布，请等待完成");
    session->cancel.cancel();
    if (session->committing) return {};
  }
  close_export(export_id);
  return {};
}

}  // namespace torvane::commands
