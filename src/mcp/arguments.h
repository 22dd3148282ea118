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

// By which a request is known again when it comes twice.
inline ServiceResult<> check_client_request_id(const std::string& id) {
  if (!id.empty() && id.size() <= 256) return {};
  return fail("INVALID_ARGUMENT", "client_request_id must contain 1–256 bytes");
}

}  // namespace torvane::mcp
