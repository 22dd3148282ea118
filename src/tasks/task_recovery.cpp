// What an earlier program has left in tasks.json. It may have been killed while a task ran, or
// between the publication of a model and the task's record of it.
#include "activity/journal.h"
#include "base/log.h"
#include "json/json.h"
#include "pipeline/publication/publication_record.h"
#include "pipeline/publication/published_output.h"
#include "pipeline/state/run_documents.h"
#include "platform/file_lock.h"
#include "project/project_documents.h"
#include "tasks/task_order.h"
#include "tasks/task_service.h"

namespace torvane::tasks {
namespace {

using pipeline::PipelineResult;
using pipeline::PublicationTransaction;
using pipeline::PublishedState;

constexpr const char* kUnavailable = "ARTIFACT_UNAVAILABLE";

bool names_output(const TaskRecord& task, const PublicationTransaction& transaction) {
  const auto result = task.result ? json::from_value<PipelineResult>(*task.result)
                                  : Result<PipelineResult>(fail("none"));
  return result && same_path(result->final_ply, transaction.destination(*task.project_path)) &&
         result->file_size == transaction.output.file_size &&
         result->splat_count == transaction.output.splat_count;
}

// Looks at the size of the model only: there may be many tasks with large ones.
bool is_up_to_date(const TaskRecord& task) {
  if (is_active(task.status)) return false;
  if (!task.project_path) return true;
  const auto transaction = pipeline::load_publication_transaction(*task.project_path);
  if (!transaction || !*transaction) return true;
  const PublicationTransaction& published = **transaction;
  if (published.phase < PublicationPhase::kCommitted) return true;
  const auto model = platform::file_status(published.destination(*task.project_path));
  if (!model || model->size != published.output.file_size)
    return task.error && task.error->code == kUnavailable;
  return task.status == TaskStatus::kCompleted &&
         published.phase == PublicationPhase::kReconciled && names_output(task, published);
}

void change(TaskRecord& task, TaskStatus status) {
  task.status = status;
  task.updated_at = now();
  task.eta_seconds.reset();
  ++task.revision;
}

// The next run writes on in the same files.
void close_abandoned_logs(TaskRecord& task) {
  if (!task.project_path || task.runs.empty()) return;
  TaskRun& run = task.runs.back();
  if (auto journal = activity::find_abandoned_journal(*task.project_path, run.run_id))
    activity::register_run_log(run.logs, *std::move(journal));
  activity::close_run_logs(run.logs);
}

void interrupt(TaskRecord& task) {
  change(task, TaskStatus::kInterrupted);
  if (!task.project_path || !task.project_id) return;
  const auto changed = project::update_project_metadata(
      *task.project_path, *task.project_id, [&](project::ProjectMetadata& project) -> Result<> {
        if (project.status == ProjectSummaryStatus::kRunning)
          project.status = ProjectSummaryStatus::kInterrupted;
        project.duration_ms = std::max(project.duration_ms.value_or(0), task.elapsed_ms);
        return {};
      });
  if (!changed)
    log::warning("tasks", "Could not mark the project of task {} as interrupted: {}",
                 task.task_id.text(), changed.error().text());
}

Result<> complete(TaskRecord& task, const PublicationTransaction& transaction) {
  const auto paths =
      project::build_project_paths(task.project_id.value_or(Uuid()), *task.project_path);
  auto metadata = TRY(project::read_verified_metadata(paths.root, paths.id));
  auto state = TRY(pipeline::load_pipeline_state(paths));
  const auto result = TRY(pipeline::record_publication(paths, state, metadata, transaction));
  task.result = TRY(json::to_value(result));
  change(task, TaskStatus::kCompleted);
  task.stage = PipelineStage::kCompleted;
  task.progress = task.estimated_progress = 100;
  task.error.reset();
  if (!task.runs.empty()) {
    TaskRun& run = task.runs.back();
    if (!run.ended_at) run.ended_at = result.completed_at;
    run.error.reset();
  }
  return {};
}

// The publication that the task tells of now, if any.
Result<std::optional<PublicationTransaction>> repair(TaskRecord& task) {
  if (task.project_path) {
    auto output = TRY(pipeline::check_published_output(*task.project_path));
    if (output.state == PublishedState::kVerified) {
      TRY(complete(task, *output.transaction));
      return std::move(output.transaction);
    }
    if (output.state != PublishedState::kNone) {
      log::warning("tasks", "Committed publication artifact is unavailable: task {}: {}",
                   task.task_id.text(),
                   output.mismatch.empty() ? "final.ply is missing" : output.mismatch);
      change(task, TaskStatus::kInterrupted);
      task.result.reset();
      task.error = TaskError{.code = kUnavailable,
                             .message = "项目产物当前不可访问，可以使用现有恢复入口检查并修复"};
      return std::nullopt;
    }
  }
  if (is_active(task.status)) interrupt(task);
  return std::nullopt;
}

}  // namespace

ServiceResult<> TaskService::recover() {
  if (!loaded_) {
    TRY(store_.load());
    loaded_ = true;
    TRY(store_.save());
  }
  return repaired_ ? ServiceResult<>() : repair_tasks();
}

// Not while a program generates: what looks abandoned here may be its very project.
ServiceResult<> TaskService::repair_tasks() {
  std::vector<TaskRecord> tasks = store_.all();
  std::erase_if(tasks, is_up_to_date);
  if (!tasks.empty()) {
    TRY(platform::create_folders(setup_.generation_lock.parent_path()));
    const auto lock = platform::FileLock::take(setup_.generation_lock, platform::LockWait::kNo);
    if (!lock) return {};
    std::vector<std::pair<Path, Uuid>> published;
    for (TaskRecord& task : tasks) {
      if (is_active(task.status)) close_abandoned_logs(task);
      const auto transaction = repair(task);
      if (!transaction) {
        log::warning("tasks", "Could not bring task {} up to date: {}", task.task_id.text(),
                     transaction.error().text());
        if (is_active(task.status)) interrupt(task);
      } else if (*transaction) {
        published.emplace_back(*task.project_path, (*transaction)->transaction_id);
      }
      store_.put(std::move(task));
    }
    TRY(store_.save());
    for (const auto& [project, id] : published) {
      if (const auto told = pipeline::reconcile_publication(project, id); !told)
        log::warning("tasks", "Could not finalize publication task view: {}", told.error().text());
    }
  }
  repaired_ = true;
  return {};
}

}  // namespace torvane::tasks
