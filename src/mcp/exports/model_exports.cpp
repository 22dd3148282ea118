#include "mcp/exports/model_exports.h"

#include <condition_variable>

#include "activity/redaction.h"
#include "json/record.h"
#include "platform/random.h"

namespace torvane::mcp {

JSON_RECORD(ModelExportWork, required("exportId", &ModelExportWork::export_id),
            required("executorId", &ModelExportWork::executor_id),
            required("sessionId", &ModelExportWork::session_id),
            required("projectId", &ModelExportWork::project_id),
            required("format", &ModelExportWork::format),
            required("transform", &ModelExportWork::transform),
            required("editRevision", &ModelExportWork::edit_revision));
JSON_RECORD(ModelExportControl, required("action", &ModelExportControl::action),
            required("exportId", &ModelExportControl::export_id),
            required("executorId", &ModelExportControl::executor_id),
            optional("confirmationId", &ModelExportControl::confirmation_id));
JSON_RECORD(StartExport, kRefuseUnknown, required("project_id", &StartExport::project_id),
            required("format", &StartExport::format),
            required("client_request_id", &StartExport::client_request_id));

namespace {

using json::Object;
using json::Value;
using enum ExportPhase;

auto not_found() { return fail("EXPORT_NOT_FOUND", "Export job not found"); }

ModelExportControl cancelling(const ExportJob& job) {
  return {.export_id = job.export_id, .executor_id = job.executor_id};
}

}  // namespace

ServiceResult<ModelExports::Lock> ModelExports::open() {
  Lock lock(mutex_);
  TRY(jobs_.load());
  return lock;
}

ServiceResult<> ModelExports::check_free(const StartExport& request, tasks::TaskService& tasks) {
  if (!has_page())
    return fail("EXPORT_EXECUTOR_UNAVAILABLE", "The desktop export executor is not ready");
  if (jobs_.active()) return fail("EXPORT_BUSY", "Another export is active");
  if (desktop_.is_busy()) return fail("EXPORT_BUSY", "Another GUI or MCP export is active");
  const auto task = TRY(tasks.find_active());
  if (task && task->project_id == request.project_id)
    return fail("TASK_BUSY", "The target project is still running");
  return {};
}

ServiceResult<ExportJob> ModelExports::start(const StartExport& request,
                                             tasks::TaskService& tasks) {
  Lock lock = TRY(open());
  const auto is_same_request = [&](const ExportJob& job) {
    return job.client_request_id == request.client_request_id;
  };
  if (const ExportJob* known = jobs_.find(is_same_request)) {
    if (known->project_id == request.project_id && known->format == request.format) return *known;
    return fail("IDEMPOTENCY_CONFLICT", "Export request identifies different parameters");
  }
  TRY(check_free(request, tasks));
  const auto session = TRY(desktop_.begin(request.project_id, model_format(request.format)));
  const ExportJob job{.export_id = platform::random_uuid(),
                      .project_id = request.project_id,
                      .format = request.format,
                      .client_request_id = request.client_request_id,
                      .executor_id = *executor_,
                      .session_id = session.id,
                      .transform = session.transform,
                      .edit_revision = session.edit_revision};
  jobs_.add(job);
  const auto saved = jobs_.save();
  if (!saved) jobs_.remove(job.export_id);
  lock.unlock();
  if (!saved) {
    desktop_.end(session.id);
    return std::unexpected(saved.error());
  }
  desktop_.send_work({.export_id = job.export_id,
                      .executor_id = job.executor_id,
                      .session_id = job.session_id,
                      .project_id = job.project_id,
                      .format = model_format(job.format),
                      .transform = job.transform,
                      .edit_revision = job.edit_revision});
  expect_page_to_begin(job.export_id);
  return job;
}

ServiceResult<ExportJob> ModelExports::find(const Uuid& export_id) {
  const Lock lock = TRY(open());
  const ExportJob* job = jobs_.find(export_id);
  if (!job) return not_found();
  return *job;
}

ServiceResult<ExportJob> ModelExports::answer(const Uuid& export_id, uint64_t confirmation_id,
                                              bool accepted) {
  Lock lock = TRY(open());
  ExportJob* job = jobs_.find(export_id);
  if (!job) return not_found();
  if (job->phase != kAwaitingConfirmation || job->confirmation_id != confirmation_id)
    return fail("STALE_CONFIRMATION", "No matching pending SPZ confirmation");
  if (!accepted) {
    lock.unlock();
    return cancel(export_id);
  }
  job->enter(kPreparing);
  const ExportJob answered = *job;
  const auto saved = jobs_.save();
  lock.unlock();
  if (!saved) {
    (void)fail_export(export_id, "EXPORT_STATE_FAILED", "Could not persist SPZ confirmation");
    return std::unexpected(saved.error());
  }
  desktop_.send_control({.action = ExportAction::kConfirm,
                         .export_id = export_id,
                         .executor_id = answered.executor_id,
                         .confirmation_id = confirmation_id});
  return answered;
}

ServiceResult<ExportJob> ModelExports::cancel(const Uuid& export_id) {
  Lock lock = TRY(open());
  ExportJob* job = jobs_.find(export_id);
  if (!job) return not_found();
  if (job->is_over()) return *job;
  if (job->phase == kPublishing)
    return fail("EXPORT_PUBLISHING", "Publication is already in progress");
  job->phase = kCancelling;
  const Uuid session_id = job->session_id;
  const auto saved = jobs_.save();
  lock.unlock();
  if (!saved) {
    (void)fail_export(export_id, "EXPORT_STATE_FAILED", "Could not persist export cancellation");
    return std::unexpected(saved.error());
  }
  desktop_.end(session_id);

  lock.lock();
  job = jobs_.find(export_id);
  if (job->is_over()) return *job;  // it was quicker
  job->enter(kCancelled);
  const ExportJob cancelled = *job;
  TRY(jobs_.save());
  lock.unlock();
  desktop_.send_control(cancelling(cancelled));
  return cancelled;
}

ServiceResult<ModelExports::Status> ModelExports::status() {
  const Lock lock = TRY(open());
  const ExportJob* job = jobs_.active();
  return Status{.has_page = has_page(),
                .is_busy = desktop_.is_busy(),
                .active = job ? std::optional(*job) : std::nullopt};
}

void ModelExports::make_room(const std::optional<Uuid>& project) {
  const auto now = status();
  if (now && now->active && now->active->phase == kAwaitingConfirmation &&
      now->active->project_id == project.value_or(now->active->project_id))
    (void)fail_export(now->active->export_id, "EXPORT_INTERRUPTED",
                      "The user has exported or deleted a model before the question was answered");
}

ServiceResult<> ModelExports::replace_page(Lock lock, const std::optional<Uuid>& executor_id) {
  executor_ = executor_id;
  executor_page_ = page_;
  ExportJob* job = jobs_.active();
  if (!job) return {};
  job->enter(kInterrupted);
  const Uuid session_id = job->session_id;
  auto saved = jobs_.save();
  if (!saved) executor_.reset();
  lock.unlock();
  desktop_.end(session_id);
  return saved;
}

ServiceResult<> ModelExports::page_is_ready(const Uuid& executor_id) {
  return replace_page(TRY(open()), executor_id);
}

ServiceResult<> ModelExports::page_has_left(const Uuid& executor_id) {
  Lock lock = TRY(open());
  if (executor_ != executor_id) return {};
  return replace_page(std::move(lock), std::nullopt);
}

void ModelExports::retire_old_page() {
  auto lock = open();
  if (lock && !has_page()) (void)replace_page(*std::move(lock), std::nullopt);
}

void ModelExports::retire_page() {
  if (auto lock = open()) (void)replace_page(*std::move(lock), std::nullopt);
}

ServiceResult<> ModelExports::update(const ExecutorUpdate& update) {
  Lock lock = TRY(open());
  if (executor_ != update.executor_id) return fail("STALE_EXECUTOR", "Export executor replaced");
  ExportJob* job = jobs_.find(update.export_id);
  if (!job || job->executor_id != update.executor_id) return not_found();
  if (job->phase >= kCancelling) return {};  // whoever cancels it also ends it
  if (update.phase == kFailed) {
    lock.unlock();
    return fail_export(update.export_id, update.error_code.value_or("EXPORT_FAILED"),
                       update.error.value_or("Export failed"));
  }
  if (TRY(take_update(*job, update))) return jobs_.save();
  return {};
}

Result<> ModelExports::complete(const Uuid& session_id,
                                const std::function<Result<Value>()>& publish) {
  const Lock lock(mutex_);
  ExportJob* job = jobs_.find([&](const ExportJob& job) { return job.session_id == session_id; });
  if (!job) return fail("Export job not found");
  if (job->is_over()) return fail("Export job is no longer active");
  Value file = TRY(publish());
  file.set("format", name_of(job->format));
  if (job->adjustment) file.set("coordinate_adjustment", TRY(json::to_value(*job->adjustment)));
  job->enter(kCompleted);
  job->progress = 100;
  job->result = std::move(file);
  if (const auto saved = jobs_.save(); !saved) return fail(saved.error().message);
  return {};
}

ServiceResult<> ModelExports::fail_export(const Uuid& export_id, std::string_view code,
                                          std::string_view message) {
  Lock lock(mutex_);
  ExportJob* job = jobs_.find(export_id);
  if (!job || job->is_over()) return {};
  job->enter(kFailed);
  job->error = Object{{"code", code}, {"message", activity::redact_log_text(message, {})}};
  const ExportJob failed = *job;
  auto saved = jobs_.save();
  lock.unlock();
  desktop_.send_control(cancelling(failed));
  desktop_.end(failed.session_id);
  return saved;
}

void ModelExports::expect_page_to_begin(const Uuid& export_id) {
  const std::lock_guard watching(watch_);
  watchdog_ = std::jthread([this, export_id](const std::stop_token& over) {
    std::mutex waiting;
    std::unique_lock lock(waiting);
    std::condition_variable_any().wait_for(lock, over, patience_, [] { return false; });
    if (over.stop_requested()) return;
    const auto job = find(export_id);
    if (job && job->phase == kStarting)
      (void)fail_export(export_id, "EXPORT_EXECUTOR_UNAVAILABLE",
                        "Desktop executor did not acknowledge");
  });
}

}  // namespace torvane::mcp
