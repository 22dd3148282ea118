#include "tasks/records/task_order.h"

#include <algorithm>

namespace torvane::tasks {

void sort_tasks_newest_first(std::vector<TaskRecord>& tasks) {
  std::ranges::sort(tasks, std::greater(), [](const TaskRecord& task) {
    return std::pair(task.created_at, task.task_id);
  });
}

bool is_active(TaskStatus status) {
  return status == TaskStatus::kStarting || status == TaskStatus::kRunning ||
         status == TaskStatus::kCancelling;
}

bool can_be_continued(TaskStatus status) {
  return status == TaskStatus::kFailed || status == TaskStatus::kCancelled ||
         status == TaskStatus::kInterrupted;
}

bool is_run_by_console(const TaskRecord& task) {
  return task.source == "cli" && task.runs.size() <= 1;
}

ProjectSummaryStatus project_status(TaskStatus status) {
  switch (status) {
    case TaskStatus::kStarting:
    case TaskStatus::kRunning:
    case TaskStatus::kCancelling:
      return ProjectSummaryStatus::kRunning;
    case TaskStatus::kCompleted:
      return ProjectSummaryStatus::kCompleted;
    case TaskStatus::kFailed:
      return ProjectSummaryStatus::kFailed;
    case TaskStatus::kCancelled:
      return ProjectSummaryStatus::kCancelled;
    case TaskStatus::kCreated:
    case TaskStatus::kInterrupted:
      break;
  }
  return ProjectSummaryStatus::kInterrupted;
}

const TaskRecord* first_task_of_project(const std::vector<TaskRecord>& tasks, const Uuid& project) {
  const auto found = std::ranges::find(tasks, project, &TaskRecord::project_id);
  return found == tasks.end() ? nullptr : &*found;
}

}  // namespace torvane::tasks
