#include "tasks/task_service.h"

#include "base/failure_name.h"
#include "json/json.h"
#include "tasks/records/task_order.h"
#include "tasks/task_run.h"

namespace torvane::tasks {

TaskService::TaskService(TaskServiceSetup setup)
    : setup_(std::move(setup)),
      running_task_(setup_.generation_lock),
      store_(setup_.folder),
      news_([this](const Uuid& id) {
        auto task = store_.find(id);
        return task ? std::move(task) : find_other_program(id);
      }) {
  if (setup_.shows_other_programs) watcher_ = std::jthread([this] { watch_other_programs(); });
}

TaskService::~TaskService() {
  closing_.cancel();
  if (const auto run = current_run()) run->context.cancel.cancel();
  if (worker_.joinable()) worker_.join();
  if (watcher_.joinable()) watcher_.join();
}

std::shared_ptr<TaskService::Run> TaskService::current_run() const { return *run_.hold(); }

TaskNews::Following TaskService::follow(TaskListener listener) {
  return news_.follow(std::move(listener));
}

ServiceResult<std::vector<TaskRecord>> TaskService::list() {
  TRY(recover());
  auto other = other_programs_task();
  std::vector<TaskRecord> tasks = store_.all();
  if (other) tasks.push_back(*std::move(other));
  sort_tasks_newest_first(tasks);
  return tasks;
}

ServiceResult<TaskRecord> TaskService::find(const Uuid& task_id) {
  TRY(recover());
  std::optional<TaskRecord> task = store_.find(task_id);
  if (!task) task = other_programs_task();
  if (!task) task = store_.find(task_id);  // it has just become ours
  if (!task || task->task_id != task_id) return fail("TASK_NOT_FOUND", "任务不存在");
  return *std::move(task);
}

ServiceResult<std::optional<TaskRecord>> TaskService::find_active() {
  TRY(recover());
  if (auto other = other_programs_task()) return other;
  return store_.find_if([](const TaskRecord& task) { return is_active(task.status); });
}

ServiceResult<std::map<Uuid, TaskStatus>> TaskService::project_tasks() {
  TRY(recover());
  using Newest = std::pair<std::pair<Time, Uuid>, TaskStatus>;
  std::map<Uuid, Newest> newest;
  const auto look = [&](const TaskRecord& task) {
    if (!task.project_id) return;
    const Newest found = {{task.created_at, task.task_id}, task.status};
    const auto [known, is_new] = newest.try_emplace(*task.project_id, found);
    if (!is_new && known->second.first < found.first) known->second = found;
  };
  const auto other = other_programs_task();
  store_.for_each(look);
  if (other) look(*other);
  std::map<Uuid, TaskStatus> statuses;
  for (const auto& [project, task] : newest) statuses.emplace(project, task.second);
  return statuses;
}

// The run is told before anything is saved: neither a large file nor a full disk keeps it going.
ServiceResult<TaskRecord> TaskService::cancel(const Uuid& task_id, const Uuid& run_id) {
  const TaskRecord before = TRY(find(task_id));
  if (before.run_id != run_id) return fail("STALE_RUN_ID", "取消请求不属于当前执行");
  if (!is_active(before.status)) return before;

  TaskRecord asked = before;
  const bool own = store_.change(task_id, [&](TaskRecord& task) {
    if (task.run_id == run_id && is_active(task.status)) {
      task.status = TaskStatus::kCancelling;
      task.updated_at = now();
      ++task.revision;
    }
    asked = task;
  });
  if (!own) {
    TRY(running_task_.ask_to_stop(run_id));
    asked.status = TaskStatus::kCancelling;
  } else if (const auto run = current_run(); run && run->run_id == run_id) {
    run->context.cancel.cancel();
    run->save_soon();
  }
  news_.add_change(task_id);
  return asked;
}

ServiceResult<> TaskService::select_gpu(const Uuid& task_id,
                                        const process::GpuSelection& selection) {
  TRY(find(task_id));
  const json::Value value = TRY(json::to_value(selection));
  const auto launches = launches_.hold();
  ServiceResult<> selected = fail("TASK_NOT_FOUND", "Task does not exist");
  store_.change(task_id, [&](TaskRecord& task) {
    auto& parameters = task.request_parameters;
    if (is_active(task.status)) {
      selected = fail("TASK_BUSY", named(FailureName::kGenerationRuns,
                                         Error::message("Task is already running")));
    } else if (parameters && !parameters->object()) {
      selected = fail("INVALID_DATA", "Invalid task parameters");
    } else {
      if (!parameters) parameters = json::Object();
      parameters->set("gpuSelection", value);
      task.gpu_selection = selection;
      task.updated_at = now();
      ++task.revision;
      selected = {};
    }
  });
  TRY(selected);
  return store_.save(task_id);
}

bool TaskService::is_running() const { return current_run() != nullptr; }

std::shared_ptr<const process::ColmapAccelerationStatus> TaskService::acceleration() const {
  const auto run = current_run();
  if (!run) return nullptr;
  std::lock_guard lock(run->mutex);
  return run->acceleration;
}

void TaskService::wait_until_idle() const {
  auto run = run_.hold();
  idle_.wait(run.lock(), [&] { return *run == nullptr; });
}

}  // namespace torvane::tasks
