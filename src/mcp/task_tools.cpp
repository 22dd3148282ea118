#include "mcp/task_tools.h"

#include "json/record.h"
#include "mcp/gpu_choice.h"
#include "mcp/task_view.h"
#include "tasks/records/task_order.h"

namespace torvane::mcp {

JSON_RECORD(ListRequest, kRefuseUnknown, optional("cursor", &ListRequest::cursor),
            optional("limit", &ListRequest::limit));
JSON_RECORD(TaskRequest, kRefuseUnknown, required("task_id", &TaskRequest::task_id));
JSON_RECORD(CancelRequest, kRefuseUnknown, required("task_id", &CancelRequest::task_id),
            required("run_id", &CancelRequest::run_id));
JSON_RECORD(StartTaskRequest, kRefuseUnknown, required("task_id", &StartTaskRequest::task_id),
            optional("retry_failed_run_id", &StartTaskRequest::retry_failed_run_id),
            optional("gpu_selection", &StartTaskRequest::gpu_selection));
JSON_RECORD(ResumeRequest, kRefuseUnknown, required("task_id", &ResumeRequest::task_id),
            required("expected_run_id", &ResumeRequest::expected_run_id),
            optional("gpu_selection", &ResumeRequest::gpu_selection));

namespace {

using json::Value;
using tasks::TaskRecord;

// Where the page begins.
ServiceResult<size_t> first_of_page(const std::vector<TaskRecord>& tasks,
                                    const std::optional<std::string>& cursor) {
  if (!cursor) return 0;
  const auto last = Uuid::parse(*cursor);
  if (!last) return fail("INVALID_CURSOR", "分页 cursor 无效");
  const auto found = std::ranges::find(tasks, *last, &TaskRecord::task_id);
  if (found == tasks.end()) return fail("INVALID_CURSOR", "分页任务不存在");
  return found - tasks.begin() + 1;
}

// A run would begin, so the card that it trains on may be settled. Otherwise the service says why
// not, and the task keeps the card of its last run.
bool can_run(const TaskRecord& task, const std::optional<Uuid>& after_run) {
  if (!after_run) return task.status == TaskStatus::kCreated;
  return task.run_id == after_run && tasks::can_be_continued(task.status);
}

ServiceResult<tasks::TaskStartReply> launch(const AgentContext& context, const Uuid& task_id,
                                            const std::optional<Uuid>& after_run,
                                            const std::optional<process::GpuSelection>& gpu) {
  const TaskRecord task = TRY(context.tasks.find(task_id));
  if (tasks::is_active(task.status)) return fail("TASK_BUSY", "Task is already running");
  if (can_run(task, after_run))
    TRY(context.tasks.select_gpu(task_id, TRY(choose_gpu(context, gpu, task.gpu_selection))));
  return tasks::start_reply(
      TRY(after_run ? context.tasks.continue_run(task_id, *after_run, context.caller())
                    : context.tasks.start(task_id, context.caller())));
}

}  // namespace

ServiceResult<Value> list_tasks(const AgentContext& context, const ListRequest& request) {
  const uint64_t limit = request.limit.value_or(50);
  if (limit < 1 || limit > 100) return fail("INVALID_ARGUMENT", "limit 必须为 1–100");
  const auto tasks = TRY(context.tasks.list());
  const size_t first = TRY(first_of_page(tasks, request.cursor));
  const size_t end = std::min<size_t>(first + limit, tasks.size());
  json::Array page;
  for (size_t i = first; i < end; ++i) page.push_back(TRY(describe_task(context, tasks[i])));
  const bool has_more = end < tasks.size();
  return json::Object{{"tasks", std::move(page)},
                      {"next_cursor", has_more ? Value(tasks[end - 1].task_id.text()) : Value()},
                      {"has_more", has_more}};
}

ServiceResult<Value> get_task_status(const AgentContext& context, const TaskRequest& request) {
  return describe_task(context, TRY(context.tasks.find(request.task_id)));
}

ServiceResult<Value> cancel_task(const AgentContext& context, const CancelRequest& request) {
  return describe_task(context, TRY(context.tasks.cancel(request.task_id, request.run_id)));
}

ServiceResult<tasks::TaskStartReply> start_task(const AgentContext& context,
                                                const StartTaskRequest& request) {
  return launch(context, request.task_id, request.retry_failed_run_id, request.gpu_selection);
}

ServiceResult<tasks::TaskStartReply> resume_task(const AgentContext& context,
                                                 const ResumeRequest& request) {
  return launch(context, request.task_id, request.expected_run_id, request.gpu_selection);
}

ServiceResult<tasks::LogPage> read_task_logs(const AgentContext& context,
                                             const tasks::LogRequest& request) {
  return tasks::read_run_logs(TRY(context.tasks.find(request.task_id)), request);
}

}  // namespace torvane::mcp
