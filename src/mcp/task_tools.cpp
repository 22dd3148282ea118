#include "mcp/task_tools.h"

#include "base/text.h"
#include "json/record.h"
#include "mcp/gpu_choice.h"
#include "mcp/task_view.h"
#include "mcp/words.h"
#include "tasks/records/task_order.h"
#include "tasks/start_reply.h"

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

// The same again and again, as the program's own log has it while a step goes on, says nothing.
std::string without_repeated_lines(std::string_view text) {
  std::vector<std::string_view> kept = lines(text);
  kept.erase(std::ranges::unique(kept).begin(), kept.end());
  return join(kept, "\n") + (text.ends_with('\n') ? "\n" : "");
}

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

// Why a start has begun no run.
const char* advice_on(TaskStatus status) {
  return status == TaskStatus::kCompleted
             ? "这个任务已经完成。要再生成一个模型，请用 create_generation_task 新建任务。"
             : "这个任务以前运行过。请用 resume_task 继续，expected_run_id 就是这里的 run_id。";
}

ServiceResult<Value> launch(const AgentContext& context, const Uuid& task_id,
                            const std::optional<Uuid>& after_run,
                            const std::optional<process::GpuSelection>& gpu) {
  const TaskRecord task = TRY(context.tasks.find(task_id));
  if (after_run && !task.run_id)
    return fail("STALE_RUN_ID", "任务还没有开始过。\n请用 start_task 开始。");
  if (after_run && task.run_id != after_run)
    return fail("STALE_RUN_ID", "这不是任务最近一次的执行，没有开始新的执行");
  if (tasks::is_active(task.status))
    return fail("TASK_BUSY", "这个任务正在运行。\n请用 get_task_status 查看进度。");
  if (can_run(task, after_run))
    TRY(context.tasks.select_gpu(task_id, TRY(choose_gpu(context, gpu, task.gpu_selection))));
  const auto launched =
      TRY(after_run ? context.tasks.continue_run(task_id, *after_run, context.caller())
                    : context.tasks.start(task_id, context.caller()));
  Value reply = TRY(json::to_value(tasks::start_reply(launched)));
  if (!launched.started) reply.set("note", in_english(advice_on(launched.status)));
  return reply;
}

}  // namespace

ServiceResult<Value> list_tasks(const AgentContext& context, const ListRequest& request) {
  const uint64_t limit = request.limit.value_or(50);
  if (limit < 1 || limit > 100) return fail("INVALID_ARGUMENT", "limit 必须为 1–100");
  const auto tasks = TRY(context.tasks.list());
  const size_t first = TRY(first_of_page(tasks, request.cursor));
  const size_t end = std::min<size_t>(first + limit, tasks.size());
  json::Array page;
  for (size_t i = first; i < end; ++i) page.push_back(TRY(list_task(context, tasks[i])));
  const bool has_more = end < tasks.size();
  return json::Object{{"tasks", std::move(page)},
                      {"next_cursor", has_more ? Value(tasks[end - 1].task_id.text()) : Value()},
                      {"has_more", has_more}};
}

ServiceResult<Value> get_task_status(const AgentContext& context, const TaskRequest& request) {
  return describe_task(context, TRY(context.tasks.find(request.task_id)));
}

ServiceResult<Value> cancel_task(const AgentContext& context, const CancelRequest& request) {
  if (const TaskRecord task = TRY(context.tasks.find(request.task_id)); !task.run_id)
    return fail("STALE_RUN_ID", "任务还没有开始过。\n没有可以取消的执行。");
  return describe_task(context, TRY(context.tasks.cancel(request.task_id, request.run_id)));
}

ServiceResult<Value> start_task(const AgentContext& context, const StartTaskRequest& request) {
  return launch(context, request.task_id, request.retry_failed_run_id, request.gpu_selection);
}

ServiceResult<Value> resume_task(const AgentContext& context, const ResumeRequest& request) {
  return launch(context, request.task_id, request.expected_run_id, request.gpu_selection);
}

ServiceResult<Value> read_task_logs(const AgentContext& context, const tasks::LogRequest& request) {
  using enum tasks::ProgressLines;
  const TaskRecord task = TRY(context.tasks.find(request.task_id));
  auto page = TRY(tasks::read_run_logs(task, request, request.sources ? kOfEngines : kLeftOut));
  page.activity_events.reset();  // Their sentences are among the entries.
  for (tasks::LogEntry& entry : page.entries)
    entry.text = without_repeated_lines(in_english(entry.text));
  Value told = TRY(json::to_value(page));
  if (task.project_deleted) told.set("note", in_english("日志已和模型一起删除。"));
  // What the program itself has found wrong stands in no log.
  if (task.error && page.run_id == task.run_id)
    told.set("error", describe_task_error(context, task));
  return told;
}

}  // namespace torvane::mcp
