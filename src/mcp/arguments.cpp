#include "mcp/arguments.h"

#include <cmath>

namespace torvane::mcp {
namespace {

// Which tool's reply has the IDs.
constexpr std::pair<std::string_view, std::string_view> kIds[] = {
    {"task_id", "list_tasks"},
    {"project_id", "list_tasks"},
    {"source_project_id", "list_tasks"},
    {"run_id", "get_task_status"},
    {"expected_run_id", "get_task_status"},
    {"retry_failed_run_id", "get_task_status"},
    {"preflight_id", "inspect_generation_input"},
    {"export_id", "start_model_export"}};

}  // namespace

std::unexpected<ServiceError> invalid_arguments(const Error& error) {
  // The place in the text says nothing to somebody who hasn't written it as text.
  const std::string_view wrong = error.detail();
  std::string reason(wrong.substr(0, wrong.rfind(" at line ")));
  if (const auto member = error.context_value("json_member")) {
    reason = fmt::format("{}: {}", *member, reason);
    const auto* const id =
        std::ranges::find(kIds, *member, &std::pair<std::string_view, std::string_view>::first);
    if (id != std::end(kIds)) reason += fmt::format(". The reply of {} has it", id->second);
  }
  return fail("INVALID_ARGUMENT", "工具参数无效：" + reason);
}

ServiceResult<json::Value> capture_arguments(json::Value arguments) {
  for (const char* name : {"input_path", "inputs", "answers"})
    if (const auto* member = arguments.find(name); member && member->is_null())
      arguments.erase(name);
  if (!arguments.find("input_path") == !arguments.find("inputs"))
    return fail("INVALID_ARGUMENT", "Name the capture by one of input_path and inputs");
  return arguments;
}

ServiceResult<presets::GenerationPolicy> read_policy(const presets::GenerationPolicy& wishes) {
  const auto policy = presets::current_policy(wishes);
  if (policy) return *policy;
  return fail("INVALID_ARGUMENT",
              "generation_policy takes a version from 1 to 7, and one of frameSamplingRatio, 0.001 "
              "to 1, and frameSamplingFps, 0.1 or more");
}

json::Value with_whole_numbers(json::Value arguments) {
  constexpr double kMostExact = 0x1p53;
  if (const auto* number = std::get_if<double>(&arguments.data());
      number && std::trunc(*number) == *number && std::abs(*number) < kMostExact)
    return static_cast<int64_t>(*number);
  if (auto* items = arguments.array())
    for (json::Value& item : *items) item = with_whole_numbers(std::move(item));
  if (auto* members = arguments.object())
    for (auto& [name, member] : *members) member = with_whole_numbers(std::move(member));
  return arguments;
}

ServiceResult<> check_client_request_id(const std::string& id) {
  if (!id.empty() && id.size() <= 256) return {};
  return fail("INVALID_ARGUMENT", "client_request_id must contain 1–256 bytes");
}

}  // namespace torvane::mcp
