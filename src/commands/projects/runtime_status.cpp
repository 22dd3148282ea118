#include "commands/projects/runtime_status.h"

#include "json/pointer.h"

namespace torvane::commands {

JSON_RECORD(AppRuntimeStatus, required("pipelineRunning", &AppRuntimeStatus::pipeline_running),
            nullable("pipelineProjectId", &AppRuntimeStatus::pipeline_project_id),
            nullable("pipelineWorkspaceTaskId", &AppRuntimeStatus::pipeline_workspace_task_id),
            required("pipelineRunElapsedMs", &AppRuntimeStatus::pipeline_run_elapsed_ms),
            required("pipelineElapsedOffsetMs", &AppRuntimeStatus::pipeline_elapsed_offset_ms),
            nullable("previewProjectId", &AppRuntimeStatus::preview_project_id),
            nullable("taskAcceleration", &AppRuntimeStatus::task_acceleration));

Result<AppRuntimeStatus> get_app_runtime_status(Services& services) {
  AppRuntimeStatus status = {.preview_project_id = services.models.shown()};
  const auto active = services.tasks.find_active();
  if (!active) return fail(active.error().coded());
  if (!*active) return status;

  const tasks::TaskRecord& task = **active;
  status.pipeline_running = true;
  status.pipeline_project_id = task.project_id;
  status.pipeline_workspace_task_id = task.task_id;
  status.pipeline_elapsed_offset_ms = task.elapsed_offset_ms;
  if (!task.runs.empty()) {
    const auto elapsed = now() - task.runs.back().started_at;
    status.pipeline_run_elapsed_ms = std::max<int64_t>(
        0, std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count());
  }
  status.task_acceleration = services.tasks.acceleration();
  return status;
}

}  // namespace torvane::commands
