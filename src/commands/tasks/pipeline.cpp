#include "commands/tasks/pipeline.h"

#include "commands/tasks/create_gui_task.h"
#include "json/json.h"
#include "json/record.h"
#include "tasks/records/task_order.h"

namespace torvane::commands {
namespace {

using namespace std::chrono_literals;
using engines::SafePipelineError;

template <class E>
std::unexpected<SafePipelineError> answer(const E& error) {
  return std::unexpected(engines::to_safe_pipeline_error(error));
}

SafePipelineError recorded_failure(const tasks::TaskRecord& task) {
  const tasks::TaskError& error = *task.error;
  SafePipelineError failure{
      .code = task.status == TaskStatus::kCancelled ? "cancelled" : "pipeline_failed",
      .message = error.message,
      .failed_stage = error.failed_stage,
      .engine = error.engine,
      .failure_kind = error.classification,
      .classification_version = error.classification_version,
      .classification_is_heuristic = error.classification_is_heuristic,
      .termination = error.termination,
      .project_path = task.project_path,
      .failure_id = error.failure_id};
  if (task.project_id) failure.project_id = task.project_id->text();
  if (task.project_path) failure.logs_directory = *task.project_path / "logs";
  return failure;
}

// Gives the new task.
std::expected<Uuid, SafePipelineError> start(Services& services, const StartPipeline& request) {
  // Refusals of the command itself have no code.
  const auto refuse = [](const ServiceError& error) {
    return answer(Error::message(error.message));
  };
  if (const auto free = services.imports.check_none_runs(); !free) return refuse(free.error());
  const auto task_id = workspace_task_id(request.workspace_task_id);
  if (!task_id) return refuse(task_id.error());
  const auto run =
      services.tasks.create_and_start({.source = "gui",
                                       .input_path = request.path,
                                       .projects_root = request.projects_root,
                                       .task_id = *task_id,
                                       .quality = request.quality,
                                       .planner_enabled = request.planner_enabled.value_or(true)});
  if (!run) return answer(run.error());
  return run->task_id;
}

}  // namespace

JSON_RECORD(StartPipeline, required("path", &StartPipeline::path),
            required("quality", &StartPipeline::quality),
            required("projectsRoot", &StartPipeline::projects_root),
            optional("plannerEnabled", &StartPipeline::planner_enabled),
            optional("workspaceTaskId", &StartPipeline::workspace_task_id));
JSON_RECORD(ResumePipeline, required("projectId", &ResumePipeline::project_id));

PipelineAnswer pipeline_result_from_task(Services& services, const Uuid& task_id) {
  auto task = services.tasks.find(task_id);
  while (task && tasks::is_active(task->status) && !services.closing.wait_for(100ms))
    task = services.tasks.find(task_id);
  if (!task) return answer(task.error());
  if (task->result) {
    auto result = json::from_value<pipeline::PipelineResult>(*task->result);
    if (result) return *std::move(result);
    return answer(result.error());
  }
  if (task->error) return std::unexpected(recorded_failure(*task));
  return answer(Error::message("任务未产生结果"));
}

PipelineAnswer start_pipeline(Services& services, const StartPipeline& request) {
  const auto task_id = start(services, request);
  if (!task_id) return std::unexpected(task_id.error());
  return pipeline_result_from_task(services, *task_id);
}

PipelineAnswer resume_pipeline(Services& services, const ResumePipeline& request) {
  const auto project_id = Uuid::parse(request.project_id);
  if (!project_id) return answer(Error::message("项目 ID 无效"));
  const auto run = services.tasks.resume_project(*project_id);
  if (!run) return answer(run.error());
  return pipeline_result_from_task(services, run->task_id);
}

Result<> cancel_pipeline(Services& services) {
  const auto active = services.tasks.find_active();
  if (!active) return fail(active.error().coded());
  if (!*active || !(*active)->run_id) return {};
  const auto cancelled = services.tasks.cancel((*active)->task_id, *(*active)->run_id);
  if (!cancelled) return fail(cancelled.error().coded());
  return {};
}

}  // namespace torvane::commands
