// The generation of another program, as a program that shows everything has it in its lists.
#include "platform/files.h"
#include "tasks/records/task_order.h"
#include "tasks/task_service.h"

namespace torvane::tasks {

using namespace std::chrono_literals;

std::optional<TaskRecord> TaskService::find_other_program(const Uuid& task_id) const {
  if (!setup_.shows_other_programs) return std::nullopt;
  auto task = running_task_.read();
  if (!task || task->task_id != task_id) return std::nullopt;
  return task;
}

// The one that runs. One that has ended is ours from then on: it may go on here.
std::optional<TaskRecord> TaskService::other_programs_task() {
  if (!setup_.shows_other_programs) return std::nullopt;
  auto other = running_task_.read();
  if (!other || store_.find(other->task_id)) return std::nullopt;
  if (is_active(other->status)) return other;
  take_over(*std::move(other));
  return std::nullopt;
}

void TaskService::watch_other_programs() {
  bool active = false;
  uint64_t told = 0;  // the latest revision
  std::optional<platform::FileStatus> seen;
  do {
    const auto file = platform::file_status(running_task_.path());
    if (!file || is_running() || (!active && seen && file->is_untouched_since(*seen))) continue;
    seen = *file;
    auto task = running_task_.read();
    active = task && is_active(task->status);
    if (!task || !recover() || store_.find(task->task_id)) continue;
    if (!active) {
      take_over(*std::move(task));
    } else if (task->revision != told) {
      for (const activity::PipelineEvent& event : task->recent_events)
        if (event.revision > told) news_.add_event(event);
      news_.add_change(task->task_id);
      told = task->revision;
    }
  } while (!closing_.wait_for(1s));
}

void TaskService::take_over(TaskRecord task) {
  const Uuid id = task.task_id;
  {
    const auto recovery = recovery_.hold();
    // Another thread may have been first.
    if (store_.find(id) || !store_.put(std::move(task))) return;
    recovery->doubtful.push_back(id);
    repaired_ = false;
  }
  (void)recover();
  (void)store_.save(id);
  news_.add_change(id);
}

}  // namespace torvane::tasks
