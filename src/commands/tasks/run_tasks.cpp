#include "commands/tasks/run_tasks.h"

#include "json/record.h"
#include "project/catalog.h"
#include "project/project_documents.h"
#include "tasks/records/task_order.h"

namespace torvane::commands {

JSON_RECORD(StartGuiTask, required("taskId", &StartGuiTask::task_id),
            optional("retryFailedRunId", &StartGuiTask::retry_failed_run_id),
            optional("gpuSelection", &StartGuiTask::gpu_selection));
JSON_RECORD(ResumeGuiTask, required("projectId", &ResumeGuiTask::project_id),
            optional("expectedRunId", &ResumeGuiTask::expected_run_id),
            optional("gpuSelection", &ResumeGuiTask::gpu_selection));
JSON_RECORD(CancelSharedTask, required("taskId", &CancelSharedTask::task_id),
            required("runId", &CancelSharedTask::run_id));

namespace {

// What a report has to know of a project that nobody has a task for.
tasks::TaskRecord describe_project(const Uuid& id) {
  tasks::TaskRecord task{.project_id = id};
  if (const auto entry = project::find_index_entry(id)) task.project_path = entry->path;
  if (const auto project = project::load_indexed_project(id))
    task.input_path = project->metadata.source_path.value_or("");
  return task;
}

}  // namespace

ServiceResult<TaskStartReply> start_gui_task(Services& services, const StartGuiTask& request) {
  TRY(services.imports.check_none_runs());
  if (request.gpu_selection)
    TRY(services.tasks.select_gpu(request.task_id, *request.gpu_selection));
  if (const auto& failed = request.retry_failed_run_id)
    return start_reply(TRY(services.tasks.continue_run(request.task_id, *failed)));
  return start_reply(TRY(services.tasks.start(request.task_id)));
}

ServiceResult<TaskStartReply> resume_gui_task(Services& services, const ResumeGuiTask& request) {
  TRY(services.imports.check_none_runs("已有 Gaussian 导入正在进行，请等待完成后再继续任务"));
  auto tasks = TRY(services.tasks.list());
  const auto* task = tasks::first_task_of_project(tasks, request.project_id);
  if (!task) {  // it was copied here since the program began
    TRY(services.tasks.adopt_projects());
    tasks = TRY(services.tasks.list());
    task = tasks::first_task_of_project(tasks, request.project_id);
  }
  if (task && request.expected_run_id && task->run_id != request.expected_run_id)
    return fail("STALE_RUN_ID", "The task execution has changed");
  if (task && request.gpu_selection)
    TRY(services.tasks.select_gpu(task->task_id, *request.gpu_selection));
  auto resumed = services.tasks.resume_project(request.project_id);
  if (!resumed)
    services.reports.remember(task ? *task : describe_project(request.project_id), resumed.error());
  return start_reply(TRY(std::move(resumed)));
}

ServiceResult<tasks::TaskRecord> cancel_shared_task(Services& services,
                                                    const CancelSharedTask& request) {
  return services.tasks.cancel(request.task_id, request.run_id);
}

}  // namespace torvane::commands
