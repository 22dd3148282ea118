// Hears how a run goes: for a program that does something with it besides showing its task. One
// call comes after another, and the run waits for each.
#pragma once

#include <functional>
#include <memory>

#include "pipeline/run/pipeline_result.h"
#include "tasks/records/task_record.h"

namespace torvane::tasks {

class RunObserver {
 public:
  virtual ~RunObserver() = default;

  virtual void hear(const activity::PipelineEvent&) {}
  // The task is as it will be recorded, but nobody has seen it yet.
  virtual void end(const TaskRecord& task, const Result<pipeline::PipelineResult>& result) = 0;
};

// Called when a run begins.
using ObserveRun = std::function<std::unique_ptr<RunObserver>(const TaskRecord& task)>;

}  // namespace torvane::tasks
