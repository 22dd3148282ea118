#include "mcp/arguments.h"

#include <cmath>

namespace torvane::mcp {

ServiceResult<> check_capture_choice(const json::Value& arguments) {
  if (!arguments.find("input_path") != !arguments.find("inputs")) return {};
  return fail("INVALID_ARGUMENT", "Exactly one of input_path and inputs must be given");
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
