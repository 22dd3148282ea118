// A tool's arguments as a record. What doesn't fit is refused before anything is done.
#pragma once

#include "base/service_error.h"
#include "json/json.h"
#include "presets/generation_policy.h"

namespace torvane::mcp {

// Which argument is wrong, and what is expected of it.
std::unexpected<ServiceError> invalid_arguments(const Error& error);

template <class Arguments>
ServiceResult<Arguments> read_arguments(const json::Value& arguments) {
  auto read = json::read<Arguments>(TRY(json::compact_text(arguments)), json::Unknown::kRefuse);
  if (!read) return invalid_arguments(read.error());
  return *std::move(read);
}

// Captures are named by input_path or by inputs. Some agents send null for the other one, and for
// answers that they leave out.
ServiceResult<json::Value> capture_arguments(json::Value arguments);

// In its latest version.
ServiceResult<presets::GenerationPolicy> read_policy(const presets::GenerationPolicy& wishes);

// 5.0 is the integer 5, as some agents write it.
json::Value with_whole_numbers(json::Value arguments);

// By which a request is known again when it comes twice.
ServiceResult<> check_client_request_id(const std::string& id);

}  // namespace torvane::mcp
