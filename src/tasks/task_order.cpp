#include "tasks/task_order.h"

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

const TaskRecord* first_task_of_project(const std::vector<TaskRecord>& tasks, const Uuid& project) {
  const auto found = std::ranges::find(tasks, project, &TaskRecord::project_id);
  return found == tasks.end() ? nullptr : &*found;
}

}  // namespace torvane::tasks
