#include "mcp/app_status.h"

#include "activity/redaction.h"
#include "base/version.h"
#include "engines/health.h"
#include "mcp/exports/export_view.h"
#include "mcp/exports/model_exports.h"
#include "mcp/task_view.h"
#include "mcp/words.h"

namespace torvane::mcp {
namespace {

using json::Array;
using json::Object;
using json::Value;

const Array& abilities() {
  static const Array names = {"local_video_generation",
                              "local_image_generation",
                              "input_preflight",
                              "ordered_multi_inputs",
                              "mixed_projection_reconstruction",
                              "fps_sampling",
                              "panorama_video",
                              "panorama_images",
                              "reshoot_v2",
                              "generation_policy",
                              "concrete_gpu_selection",
                              "task_resume",
                              "model_export",
                              "task_status",
                              "bounded_logs",
                              "cancellation"};
  return names;
}

Value describe_engine(const engines::EngineCheck& check) {
  return Object{{"name", name_of(check.kind)},
                {"version", check.version ? Value(*check.version) : Value()},
                {"available", check.can_start},
                {"cpu_only", check.cpu_only ? Value(*check.cpu_only) : Value()},
                {"detail", activity::redact_log_text(in_english(check.detail), {})}};
}

ServiceResult<Value> describe_exports(const AgentContext& context) {
  const auto status = TRY(context.exports.status());
  const Value active = status.active ? TRY(describe_export(*status.active)) : Value();
  const auto formats = enum_names(ExportFormat());
  return Object{{"executor_ready", status.has_page},
                {"busy", status.is_busy},
                {"formats", Array(formats.begin(), formats.end())},
                {"active_export", active}};
}

}  // namespace

ServiceResult<Value> get_app_status(const AgentContext& context, const Value& arguments) {
  if (!arguments.object() || !arguments.object()->empty())
    return fail("INVALID_ARGUMENT", "该工具不接受参数");
  const auto checks = engines::check_all_engines(
      context.engines, engines::GpuDetectionMode::kSingleAttempt, context.cancel);
  const auto active = TRY(context.tasks.find_active());

  Array engines, roots;
  for (const auto& check : checks) engines.push_back(describe_engine(check));
  for (const Path& root : context.input_roots) roots.emplace_back(shown(root));
  const Value exports = TRY(describe_exports(context));
  const Value running = active ? TRY(describe_task(context, *active)) : Value();
  const bool ready = std::ranges::all_of(checks, &engines::EngineCheck::can_start);
  return Object{{"app_version", kVersion},
                {"engines", std::move(engines)},
                {"authorized_input_roots", std::move(roots)},
                {"capabilities", abilities()},
                {"generation_policy_version", presets::GenerationPolicy().version},
                {"model_export", exports},
                {"running_task", running},
                {"can_start_task", !active && ready},
                {"recommended_poll_seconds", 20}};
}

}  // namespace torvane::mcp
