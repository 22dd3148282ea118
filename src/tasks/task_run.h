// A run while it works: what belongs to it and to no other.
#pragma once

#include "activity/journal.h"
#include "pipeline/run/progress.h"
#include "platform/file_lock.h"
#include "tasks/task_events.h"
#include "tasks/task_service.h"

namespace torvane::tasks {

struct TaskService::Run {
  using Clock = std::chrono::steady_clock;

  Run(TaskService& service, const TaskRecord& task, platform::FileLock lock);

  const Uuid task_id, run_id;
  const Clock::time_point start = Clock::now();
  std::optional<platform::FileLock> generation_lock;

  activity::ActivityJournal journal;
  process::RunContext context;
  pipeline::RunProgress progress;

  std::mutex mutex;  // over the members below
  std::condition_variable_any news;
  TaskEventBatch events;  // for the listener
  bool unsaved = false;
  bool urgent = false;  // a new status or stage: saved and told at once
};

}  // namespace torvane::tasks
