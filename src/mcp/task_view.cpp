#include "mcp/task_view.h"

#include "json/json.h"
#include "mcp/words.h"

namespace torvane::mcp {
namespace {

using json::Array;
using json::Object;
using json::Value;
using tasks::TaskRecord;

constexpr size_t kExecutions = 8;  // of the trainer, for each run
constexpr size_t kCameras = 64;    // for each capture

// What a run remembers of itself has the names of its own documents; agents know only one style.
Value in_snake_case(const Value& value) {
  if (const auto* items = value.array()) {
    Array renamed;
    for (const Value& item : *items) renamed.push_back(in_snake_case(item));
    return renamed;
  }
  const auto* members = value.object();
  if (!members) return value;
  Object renamed;
  for (const auto& [name, member] : *members) {
    std::string snake;
    for (const char c : name) {
      const bool capital = c >= 'A' && c <= 'Z';
      if (capital) snake += '_';
      snake += capital ? static_cast<char>(c - 'A' + 'a') : c;
    }
    renamed.emplace_back(std::move(snake), in_snake_case(member));
  }
  return renamed;
}

Value member(const Value& of, std::string_view pointer) {
  const Value* found = of.at(pointer);
  return found ? *found : Value();
}

Object members(const Value& of, std::initializer_list<const char*> names) {
  Object copied;
  for (const char* name : names) copied.emplace_back(name, member(of, std::string("/") + name));
  return copied;
}

Value count(const Value& list) { return list.array() ? Value(list.array()->size()) : Value(); }

std::optional<Value> frame_plan(const Value& source) {
  const Value* frames = source.find("frames");
  if (member(source, "/video").is_null() || !frames || !frames->object()) return std::nullopt;
  return members(*frames, {"sampling_fps", "retention_ratio", "estimated_frames",
                           "initial_extracted_frames", "extracted_frames", "rescue_max_frames",
                           "bridge_source_frames", "minimum_frame_override_applied"});
}

Value describe_source(const Value& source) {
  Object view = members(source, {"id", "identity", "projection", "adopted", "camera_assignment",
                                 "video", "dimensions"});
  Value cameras = member(source, "/camera_ids");
  view.emplace_back("prepared_count", count(member(source, "/names")));
  view.emplace_back("bridge_count", member(source, "/bridge_frame_count"));
  view.emplace_back("camera_count", count(cameras));
  if (auto* ids = cameras.array()) {
    if (ids->size() > kCameras) ids->resize(kCameras);
  } else {
    cameras = nullptr;
  }
  view.emplace_back("camera_ids", std::move(cameras));
  if (auto plan = frame_plan(source)) view.emplace_back("frame_plan", *std::move(plan));
  return view;
}

Value describe_inputs(const Value& inputs, const Array& sources) {
  Object view = members(inputs, {"version", "imported_reconstruction", "reshoot_eligible",
                                 "bridge_used", "expanded_matching", "unused", "reference_image"});
  Array described;
  for (const Value& source : sources) described.push_back(describe_source(source));
  view.emplace_back("sources", std::move(described));
  return view;
}

Value describe_recipe(const Value& recipe) {
  Object view;
  for (const char* name :
       {"version", "normal_parameters_version", "initial", "actual", "camera_assignment",
        "reconstruction_fallbacks", "training_fallbacks", "expanded_matching"})
    if (const Value* found = recipe.find(name)) view.emplace_back(name, *found);
  const Value options = member(recipe, "/options");
  view.emplace_back("options",
                    members(options, {"condition", "camera_relation", "allow_fallback"}));
  return view;
}

// What a task has really used, without the lists that grow with its pictures.
void shorten_configuration(Value& used) {
  if (Value* recipe = used.find("reshoot_recipe"); recipe && recipe->object())
    *recipe = describe_recipe(*recipe);
  Value* inputs = used.find("inputs");
  if (!inputs) return;
  Value plan;
  if (inputs->object()) {
    const Value found = member(*inputs, "/sources");
    const Array sources = found.array() ? *found.array() : Array();
    if (sources.size() == 1 && member(*inputs, "/imported_reconstruction") != Value(true))
      plan = frame_plan(sources[0]).value_or(nullptr);
    *inputs = describe_inputs(*inputs, sources);
  }
  used.set("frame_plan", std::move(plan));
}

Result<Value> describe_execution(const engines::BrushExecutionSnapshot& execution) {
  Value view = Object();
  view.set("operation", TRY(json::to_value(execution.operation)));
  view.set("started_at", time_text(execution.started_at));
  view.set("ended_at", TRY(json::to_value(execution.ended_at)));
  view.set("exit_code", TRY(json::to_value(execution.exit_code)));
  view.set("backend", TRY(json::to_value(execution.backend)));
  view.set("configuration", TRY(json::to_value(execution.configuration)));
  view.set("device", in_snake_case(TRY(json::to_value(execution.device))));
  return view;
}

Value describe_hardware(const process::ResolvedHardwarePlan& plan) {
  return Object{
      {"device_name", plan.device_name},
      {"device_vendor", plan.device_vendor},
      {"brush_device", plan.brush_device},
      {"colmap_backend", name_of(plan.colmap_backend)},
      {"colmap_gpu_index", plan.colmap_gpu_index ? Value(*plan.colmap_gpu_index) : Value()},
      {"ba_backend", name_of(plan.ba_backend)},
      {"selection_confidence", name_of(plan.selection_confidence)}};
}

Result<Value> describe_run(const tasks::TaskRun& run) {
  const auto& executions = run.brush_executions;
  Array logs, latest;
  for (const auto& [source, log] : run.logs) logs.emplace_back(source);
  for (size_t i = executions.size() - std::min(executions.size(), kExecutions);
       i < executions.size(); ++i)
    latest.push_back(TRY(describe_execution(executions[i])));
  Value view = Object();
  view.set("run_id", run.run_id.text());
  view.set("kind", run.kind);
  view.set("continued_from_status", TRY(json::to_value(run.continued_from_status)));
  view.set("started_at", time_text(run.started_at));
  view.set("ended_at", TRY(json::to_value(run.ended_at)));
  view.set("log_sources", std::move(logs));
  view.set("hardware_plan",
           run.resolved_hardware ? describe_hardware(*run.resolved_hardware) : Value());
  view.set("brush_executions_truncated", executions.size() > kExecutions);
  view.set("brush_executions", std::move(latest));
  return view;
}

}  // namespace

ServiceResult<Value> describe_task(const AgentContext& context, TaskRecord task) {
  const auto describe_error = [&](const std::optional<tasks::TaskError>& error) -> Result<Value> {
    if (!error) return Value();
    Value view = TRY(json::to_value(*error));
    view.set("message", told_to_agents(context, *error, task.project_path));
    view.erase("facts");
    return view;
  };
  const Value error = TRY(describe_error(task.error));
  Array runs;
  for (const tasks::TaskRun& run : task.runs) {
    runs.push_back(TRY(describe_run(run)));
    runs.back().set("error", TRY(describe_error(run.error)));
  }
  task.runs.clear();
  task.recent_events.clear();
  // Agents know of the window and of themselves.
  if (task.source != "gui" && task.source != "mcp") task.source.reset();
  if (auto& result = task.result) result = in_snake_case(*result);
  if (auto& used = task.actual_configuration) {
    used = in_snake_case(*used);
    shorten_configuration(*used);
  }
  Value view = TRY(json::to_value(task));
  view.set("error", error);
  view.set("runs", std::move(runs));
  for (const char* hidden : {"recent_events", "client_request_id", "request_parameters"})
    view.erase(hidden);
  return view;
}

}  // namespace torvane::mcp
