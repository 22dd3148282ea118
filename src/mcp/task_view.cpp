#include "mcp/task_view.h"

#include <ranges>

#include "json/json.h"
#include "mcp/words.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/run/readiness.h"
#include "tasks/records/task_order.h"

namespace torvane::mcp {
namespace {

using json::Array;
using json::Object;
using json::Value;
using tasks::TaskRecord;

constexpr size_t kEarlierRuns = 8;  // the latest

// Of the stage; the record's own is that of the whole run.
std::optional<float> stage_progress(const TaskRecord& task) {
  for (const auto& event : task.recent_events | std::views::reverse) {
    if (event.stage != task.stage || event.run_id != task.run_id) break;
    if (event.stage_progress) return event.stage_progress;
  }
  return std::nullopt;
}

Value describe_result(const Value& result) {
  Value view = Object();
  for (const auto& [name, shown] : {std::pair{"finalPly", "final_ply"},
                                    {"fileSize", "file_size"},
                                    {"splatCount", "splat_count"},
                                    {"inputImages", "input_images"},
                                    {"registeredImages", "registered_images"}})
    if (const Value* found = result.find(name); found && !found->is_null()) view.set(shown, *found);
  if (const Value* warning = result.find("warning"); warning && warning->string())
    view.set("warning", in_english(*warning->string()));
  return view;
}

// How each run but the latest has ended.
Array describe_earlier_runs(const std::vector<tasks::TaskRun>& runs) {
  Array earlier;
  const size_t latest = runs.empty() ? 0 : runs.size() - 1;
  for (size_t i = latest - std::min(latest, kEarlierRuns); i < latest; ++i) {
    Value run = Object{{"run_id", runs[i].run_id.text()}};
    if (const auto& status = runs[i + 1].continued_from_status) run.set("status", name_of(*status));
    if (runs[i].error) run.set("code", runs[i].error->code);
    earlier.push_back(std::move(run));
  }
  return earlier;
}

// All captures but the first.
Result<Array> other_captures(const TaskRecord& task) {
  const auto& [asked, used] = std::tie(task.request_parameters, task.actual_configuration);
  const Value* saved = asked ? asked->find("inputs") : nullptr;
  if (!saved && used) saved = used->at("/inputs/request");  // of a project that was found
  Array others;
  if (!saved || saved->is_null()) return others;
  const auto inputs = TRY(json::from_value<pipeline::GenerationInputs>(*saved));
  if (const auto* captures = std::get_if<pipeline::CaptureInputs>(&inputs.value))
    for (const auto& capture : captures->items | std::views::drop(1))
      others.emplace_back(shown(pipeline::place_of_capture(capture.source)));
  return others;
}

// All but the failure.
Result<Value> describe(const TaskRecord& task) {
  // Agents know of the window and of themselves.
  const bool known = task.source == "gui" || task.source == "mcp";
  Value view = Object{{"task_id", task.task_id.text()},
                      {"status", name_of(task.status)},
                      {"revision", task.revision},
                      {"project_deleted", task.project_deleted},
                      {"quality", name_of(task.quality)},
                      {"input_path", shown(task.input_path)},
                      {"source", known ? Value(*task.source) : Value()},
                      {"created_at", time_text(task.created_at)}};
  if (auto others = other_captures(task); others && !others->empty())
    view.set("other_input_paths", *std::move(others));
  if (task.base_project_id) view.set("source_project_id", task.base_project_id->text());
  view.set("run_id", TRY(json::to_value(task.run_id)));
  view.set("project_id", TRY(json::to_value(task.project_id)));
  view.set("stage", TRY(json::to_value(task.stage)));
  view.set("result", task.result ? describe_result(*task.result) : Value());
  return view;
}

}  // namespace

Value describe_task_error(const AgentContext& context, const TaskRecord& task) {
  const tasks::TaskError& error = *task.error;
  Value failure = describe_failure(
      context, wording::StoredFailure{error.code, error.message, error.classification},
      task.project_path);
  if (error.failed_stage) failure.set("failed_stage", name_of(*error.failed_stage));
  if (error.engine) failure.set("engine", name_of(*error.engine));
  if (error.exit_code) failure.set("exit_code", *error.exit_code);
  if (!error.classification) return failure;
  failure.set("classification", *error.classification);
  failure.set("classification_is_heuristic", error.classification_is_heuristic);
  return failure;
}

ServiceResult<Value> list_task(const AgentContext& context, const TaskRecord& task) {
  Value view = TRY(describe(task));
  view.set("error", nullptr);
  if (!task.error) return view;
  const Value error = describe_task_error(context, task);
  view.set("error", Object{{"code", *error.find("code")}, {"message", *error.find("message")}});
  return view;
}

ServiceResult<Value> describe_task(const AgentContext& context, const TaskRecord& task) {
  Value view = TRY(describe(task));
  view.set("error", task.error ? describe_task_error(context, task) : Value());
  const auto add = [&](const char* name, const auto& value) -> Result<> {
    if (value) view.set(name, TRY(json::to_value(*value)));
    return {};
  };
  TRY(add("project_path", task.project_path));
  if (const auto& used = task.resolved_hardware)
    view.set("trains_on", used->device_vendor == pipeline::kProcessorVendor ? used->device_vendor
                                                                            : used->device_name);
  view.set("elapsed_ms", task.elapsed_ms);
  if (tasks::is_active(task.status)) {
    view.set("progress", TRY(json::to_value(stage_progress(task))));
    TRY(add("estimated_progress", task.estimated_progress));
    TRY(add("eta_seconds", task.eta_seconds));
    TRY(add("current", task.current));
    TRY(add("total", task.total));
    TRY(add("unit", task.unit));
  }
  if (task.automatically_retried) view.set("automatically_retried", true);
  if (task.runs.size() > 1) view.set("earlier_runs", describe_earlier_runs(task.runs));
  return view;
}

}  // namespace torvane::mcp
