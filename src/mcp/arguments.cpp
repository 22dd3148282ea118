#include "mcp/arguments.h"

#include <cmath>

namespace torvane::mcp {

std::unexpected<ServiceError> invalid_arguments(const Error& error) {
  // The place in the text says nothing to somebody who hasn't written it as text.
  const std::string_view wrong = error.detail();
  std::string reason(wrong.substr(0, wrong.rfind(" at line ")));
  if (const auto member = error.context_value("json_member"))
    reason = fmt::format("{}: {}", *member, reason);
  return fail("INVALID_ARGUMENT", "工具参数无效：" + reason);
}

json::Value without_null_members(json::Value arguments) {
  for (const char* name : {"input_path", "inputs", "answers"})
    if (const auto* member = arguments.find(name); member && member->is_null())
      arguments.erase(name);
  return arguments;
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
