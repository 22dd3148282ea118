// What a page gets when its call is refused: a text, or an object with a code. Which of them is
// decided by the kind of error that the command returns. Below the message stands what the failure
// is known by, so that explain_failure() can tell what it means.
#pragma once

#include "base/service_error.h"
#include "json/json.h"

namespace torvane::commands {

// Result: the error's text. Files that can't be used are told as {code, reason, message}.
json::Value refusal(const Error& error);

// ServiceResult: {code, reason, message, task_id, run_id, details}
json::Value refusal(const ServiceError& error);

// std::expected<T, SomeRecord>: the record.
template <class T>
json::Value refusal(const T& error) {
  auto value = json::to_value(error);
  return value ? *std::move(value) : refusal(value.error());
}

}  // namespace torvane::commands
