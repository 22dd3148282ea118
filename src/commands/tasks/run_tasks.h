// Starting, continuing and stopping tasks. A call returns as soon as the run has begun or was told
// to end; "task-update" tells the rest.
#pragma once

#include "commands/services.h"
#include "tasks/start_reply.h"

namespace torvane::commands {

using tasks::start_reply;
using tasks::TaskStartReply;

struct StartGuiTask {
  Uuid task_id;
  std::optional<Uuid> retry_failed_run_id;
  std::optional<process::GpuSelection> gpu_selection;
  static const json::Type& json();
};
ServiceResult<TaskStartReply> start_gui_task(Services& services, const StartGuiTask& request);

struct ResumeGuiTask {
  Uuid project_id;
  std::optional<Uuid> expected_run_id;  // the last one that the page has seen
  std::optional<process::GpuSelection> gpu_selection;
  static const json::Type& json();
};
ServiceResult<TaskStartReply> resume_gui_task(Services& services, const ResumeGuiTask& request);

struct CancelSharedTask {
  Uuid task_id;
  Uuid run_id;
  static const json::Type& json();
};
ServiceResult<tasks::TaskRecord> cancel_shared_task(Services& services,
                                                    const CancelSharedTask& request);

}  // namespace torvane::commands
