#include "mcp/exports/export_job.h"

#include <cmath>

#include "json/record.h"

namespace torvane::mcp {

JSON_RECORD(ExportJob, required("export_id", &ExportJob::export_id),
            required("project_id", &ExportJob::project_id), required("format", &ExportJob::format),
            required("phase", &ExportJob::phase), nullable("progress", &ExportJob::progress),
            nullable("confirmation_id", &ExportJob::confirmation_id),
            nullable("adjustment", &ExportJob::adjustment), nullable("result", &ExportJob::result),
            nullable("error", &ExportJob::error),
            required("client_request_id", &ExportJob::client_request_id),
            required("executor_id", &ExportJob::executor_id),
            required("session_id", &ExportJob::session_id),
            required("transform", &ExportJob::transform),
            required("edit_revision", &ExportJob::edit_revision));
JSON_RECORD(ExecutorUpdate, required("exportId", &ExecutorUpdate::export_id),
            required("executorId", &ExecutorUpdate::executor_id),
            required("phase", &ExecutorUpdate::phase),
            optional("progress", &ExecutorUpdate::progress),
            optional("confirmationId", &ExecutorUpdate::confirmation_id),
            optional("adjustment", &ExecutorUpdate::adjustment),
            optional("error", &ExecutorUpdate::error),
            optional("errorCode", &ExecutorUpdate::error_code).by_position());

namespace {

using json::Object;
using json::Value;
using reconstruction::Adjustment;
using enum ExportPhase;

bool is_valid(const Adjustment& adjustment) {
  return std::ranges::all_of(adjustment.center, [](double x) { return std::isfinite(x); }) &&
         adjustment.scale > 0 && adjustment.scale <= 1;
}

// One question for each export, and only before it is encoded.
bool may_ask(const ExportJob& job, const ExecutorUpdate& update) {
  return job.phase <= kPreparing && job.format == ExportFormat::kSpz && !job.adjustment &&
         update.confirmation_id && update.adjustment && is_valid(*update.adjustment);
}

}  // namespace

ServiceResult<bool> take_update(ExportJob& job, const ExecutorUpdate& update) {
  if (job.phase == kAwaitingConfirmation || job.phase >= kCancelling) return false;
  if (update.phase == kStarting || update.phase >= kCancelling)
    return fail("INVALID_EXPORT_UPDATE", "Only the backend may finish or cancel exports");
  if (update.phase == kAwaitingConfirmation && !may_ask(job, update))
    return fail("INVALID_EXPORT_UPDATE", "Invalid SPZ confirmation");
  if (update.phase < job.phase) return false;

  const bool is_new = update.phase != job.phase;
  job.phase = update.phase;
  job.progress = update.progress;
  if (job.progress && !(*job.progress >= 0 && *job.progress < 100)) job.progress.reset();
  if (job.phase == kAwaitingConfirmation) {
    job.progress.reset();
    job.confirmation_id = update.confirmation_id;
    job.adjustment = update.adjustment;
  }
  return is_new;
}

}  // namespace torvane::mcp
