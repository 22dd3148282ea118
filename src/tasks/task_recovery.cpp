// What an earlier program has left in tasks.json.
#include "base/log.h"
#include "platform/file_lock.h"
#include "project/project_documents.h"
#include "tasks/task_order.h"
#include "tasks/task_service.h"

namespace torvane::tasks {

ServiceResult<> TaskService::recover() {
  if (!loaded_) {
    TRY(store_.load());
    loaded_ = true;
    TRY(interrupt_abandoned_runs());
    return store_.save();
  }
  return interrupt_abandoned_runs();
}

// A task that looks active but has no run here was left by a program that was killed, unless
// another one is generating right now: it may be the very same project.
ServiceResult<> TaskService::interrupt_abandoned_runs() {
  if (!maybe_abandoned_) return {};
  std::vector<TaskRecord> abandoned = store_.all();
  std::erase_if(abandoned, [](const TaskRecord& task) { return !is_active(task.status); });
  if (!abandoned.empty()) {
    TRY(platform::create_folders(setup_.generation_lock.parent_path()));
    const auto lock = platform::FileLock::take(setup_.generation_lock, platform::LockWait::kNo);
    if (!lock) return {};
    for (const TaskRecord& task : abandoned) interrupt(task);
    TRY(store_.save());
  }
  maybe_abandoned_ = false;
  return {};
}

void TaskService::interrupt(const TaskRecord& abandoned) {
  store_.change(abandoned.task_id, [](TaskRecord& task) {
    task.status = TaskStatus::kInterrupted;
    task.updated_at = now();
    task.eta_seconds.reset();
    ++task.revision;
  });
  if (!abandoned.project_path || !abandoned.project_id) return;
  const auto changed = project::update_project_metadata(
      *abandoned.project_path, *abandoned.project_id,
      [&](project::ProjectMetadata& project) -> Result<> {
        if (project.status == ProjectSummaryStatus::kRunning)
          project.status = ProjectSummaryStatus::kInterrupted;
        project.duration_ms = std::max(project.duration_ms.value_or(0), abandoned.elapsed_ms);
        return {};
      });
  if (!changed)
    log::warning("tasks", "Could not mark the project of task {} as interrupted: {}",
                 abandoned.task_id.text(), changed.error().text());
}

}  // namespace torvane::tasks
