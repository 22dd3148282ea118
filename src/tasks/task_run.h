// A run while it works: what belongs to it and to no other.
#pragma once

#include "activity/journal.h"
#include "pipeline/estimates/time_left.h"
#include "pipeline/run/progress.h"
#include "platform/file_lock.h"
#include "tasks/task_service.h"

namespace torvane::tasks {

struct TaskService::Run {
  using Clock = std::chrono::steady_clock;

  Run(TaskService& service, const TaskRecord& task, platform::FileLock lock);
  void save_soon();

  const Uuid task_id, run_id;
  const Clock::time_point start = Clock::now();
  std::optional<platform::FileLock> generation_lock;

  activity::ActivityJournal journal;
  process::RunContext context;
  pipeline::RunProgress progress;
  pipeline::TimeLeft forecast;
  std::vector<std::unique_ptr<RunObserver>> observers;

  std::mutex mutex;  // over the members below
  std::condition_variable_any news;
  bool unsaved = false;
  bool urgent = false;  // a new status or stage: saved at once
  PipelineStage stage = PipelineStage::kCreated;
  std::shared_ptr<const process::ColmapAccelerationStatus> acceleration;
};

}  // namespace torvane::tasks
