#include "tasks/task_service.h"

#include "json/json.h"
#include "tasks/task_order.h"
#include "tasks/task_run.h"

namespace torvane::tasks {

TaskService::TaskService(TaskServiceSetup setup)
    : setup_(std::move(setup)), store_(setup_.folder) {}

TaskService::~TaskService() {
  if (const auto run = current_run()) run->context.cancel.cancel();
  if (worker_.joinable()) worker_.join();
}

std::shared_ptr<TaskService::Run> TaskService::current_run() const {
  std::lock_guard lock(mutex_);
  return run_;
}

void TaskService::follow(TaskListener listener) {
  std::lock_guard lock(mutex_);
  listener_ = std::move(listener);
}

void TaskService::announce(const Uuid& task_id) {
  std::unique_lock lock(mutex_);
  const TaskListener listener = listener_;
  lock.unlock();
  std::optional<TaskRecord> task = store_.find(task_id);
  if (!listener || !task) return;
  TaskUpdate update{.task = *std::move(task)};
  if (const auto run = current_run(); run && run->task_id == task_id) {
    std::lock_guard events(run->mutex);
    auto contents = run->events.take(update.task.run_id);
    update.events = std::move(contents.events);
    update.dropped_event_count = contents.dropped;
  }
  listener(update);
}

ServiceResult<std::vector<TaskRecord>> TaskService::list() {
  {
    std::lock_guard changes(changes_);
    TRY(recover());
  }
  std::vector<TaskRecord> tasks = store_.all();
  sort_tasks_newest_first(tasks);
  return tasks;
}

ServiceResult<TaskRecord> TaskService::find(const Uuid& task_id) {
  {
    std::lock_guard changes(changes_);
    TRY(recover());
  }
  auto task = store_.find(task_id);
  if (!task) return fail("TASK_NOT_FOUND", "任务不存在");
  return *std::move(task);
}

ServiceResult<std::optional<TaskRecord>> TaskService::find_active() {
  for (TaskRecord& task : TRY(list()))
    if (is_active(task.status)) return std::move(task);
  return std::nullopt;
}

ServiceResult<TaskRecord> TaskService::cancel(const Uuid& task_id, const Uuid& run_id) {
  std::lock_guard changes(changes_);
  TRY(recover());
  const auto before = store_.find(task_id);
  if (!before) return fail("TASK_NOT_FOUND", "任务不存在");
  if (before->run_id != run_id) return fail("STALE_RUN_ID", "取消请求不属于当前执行");
  if (!is_active(before->status)) return *before;

  TaskRecord asked;
  store_.change(task_id, [&](TaskRecord& task) {
    task.status = TaskStatus::kCancelling;
    task.updated_at = now();
    ++task.revision;
    asked = task;
  });
  if (const auto saved = store_.save(task_id); !saved) {
    store_.change(task_id, [&](TaskRecord& task) {  // the run goes on, and may have reported
      task.status = before->status;
      if (task.revision == asked.revision) task.revision = before->revision;
    });
    return std::unexpected(saved.error());
  }
  announce(task_id);
  if (const auto run = current_run(); run && run->run_id == run_id) run->context.cancel.cancel();
  return asked;
}

ServiceResult<> TaskService::select_gpu(const Uuid& task_id,
                                        const process::GpuSelection& selection) {
  std::lock_guard changes(changes_);
  TRY(recover());
  std::optional<TaskRecord> task = store_.find(task_id);
  if (!task) return fail("TASK_NOT_FOUND", "Task does not exist");
  if (is_active(task->status)) return fail("TASK_BUSY", "Task is already running");
  if (!task->request_parameters) task->request_parameters = json::Object();
  if (!task->request_parameters->object()) return fail("INVALID_DATA", "Invalid task parameters");
  task->request_parameters->set("gpuSelection", TRY(json::to_value(selection)));
  task->gpu_selection = selection;
  task->updated_at = now();
  ++task->revision;
  store_.put(*std::move(task));
  return store_.save(task_id);
}

bool TaskService::is_running() const { return current_run() != nullptr; }

void TaskService::wait_until_idle() const {
  std::unique_lock lock(mutex_);
  idle_.wait(lock, [&] { return run_ == nullptr; });
}

}  // namespace torvane::tasks
