// What the program is busy with at the moment.
#pragma once

#include "commands/services.h"

namespace torvane::commands {

struct AppRuntimeStatus {
  bool pipeline_running = false;
  std::optional<Uuid> pipeline_project_id;  // once the run has a project
  std::optional<Uuid> pipeline_workspace_task_id;
  uint64_t pipeline_run_elapsed_ms = 0;
  uint64_t pipeline_elapsed_offset_ms = 0;  // what earlier runs of the task took
  std::optional<Uuid> preview_project_id;
  std::shared_ptr<const process::ColmapAccelerationStatus> task_acceleration;
  static const json::Type& json();
};

Result<AppRuntimeStatus> get_app_runtime_status(Services& services);

}  // namespace torvane::commands
