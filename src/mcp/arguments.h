// A tool's arguments as a record. What doesn't fit is refused before anything is done; what is
// wrong with it stays here, because agents have the schema.
#pragma once

#include "base/service_error.h"
#include "json/json.h"

namespace torvane::mcp {

template <class Arguments>
ServiceResult<Arguments> read_arguments(const json::Value& arguments) {
  auto read = json::from_value<Arguments>(arguments);
  if (!read) return fail("INVALID_ARGUMENT", "工具参数无效");
  return *std::move(read);
}

// Captures are named by input_path or by inputs. No schema says so, because some assistants drop
// tools whose arguments have such a choice.
ServiceResult<> check_capture_choice(const json::Value& arguments);

// 5.0 is the integer 5, as some agents write it.
json::Value with_whole_numbers(json::Value arguments);

// By which a request is known again when it comes twice.
ServiceResult<> check_client_request_id(const std::string& id);

}  // namespace torvane::mcp
