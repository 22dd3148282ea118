#include "tasks/running_task.h"

#include "base/log.h"
#include "json/json.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "tasks/records/task_order.h"

namespace torvane::tasks {
namespace {

using namespace std::chrono_literals;

// A program that lives has written the file anew by then. When the clock was set back, that doesn't
// show: the file seems to come from the future.
bool is_silent(Time written) {
  const auto age = now() - written;
  return age < 0s || age > 3s;
}

const std::string kStop = "stop-run-";

}  // namespace

RunningTaskFile::RunningTaskFile(const Path& generation_lock)
    : lock_(generation_lock), task_(lock_.parent_path() / "running-task.json") {}

Path RunningTaskFile::stop_file(const Uuid& run_id) const {
  return lock_.parent_path() / (kStop + run_id.text());
}

void RunningTaskFile::show(const TaskRecord& task) const {
  const auto shown = [&]() -> Result<> {
    const Path next = task_.native() + ".new";
    TRY(platform::remove_file(next));
    TRY(platform::write_new_file(next, TRY(json::compact_text(task))));
    return platform::rename_replacing(next, task_);
  }();
  if (!shown)
    log::debug("tasks", "Other programs don't see the generation: {}", shown.error().text());
  if (!is_active(task.status)) (void)platform::remove_file(stop_file(*task.run_id));
}

bool RunningTaskFile::is_asked_to_stop(const Uuid& run_id) const {
  return platform::path_exists(stop_file(run_id));
}

std::optional<TaskRecord> RunningTaskFile::read() const {
  const auto status = platform::file_status(task_);
  const auto text = platform::read_file(task_);
  if (!status || !text) return std::nullopt;
  auto task = json::read<TaskRecord>(*text);
  if (!task) return std::nullopt;
  if (is_active(task->status) && is_silent(status->modified) &&
      platform::FileLock::take(lock_, platform::LockWait::kNo))
    task->status = TaskStatus::kInterrupted;
  return *std::move(task);
}

void RunningTaskFile::forget(const Uuid& task_id) const {
  if (const auto task = read(); task && task->task_id == task_id)
    (void)platform::remove_file(task_);
}

Result<> RunningTaskFile::ask_to_stop(const Uuid& run_id) const {
  platform::remove_abandoned(lock_.parent_path(), kStop);  // of runs that had ended by then
  const auto asked = platform::write_new_file(stop_file(run_id), "");
  return platform::path_exists(stop_file(run_id)) ? Result<>() : asked;
}

}  // namespace torvane::tasks
