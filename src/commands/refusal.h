// What a page gets when its call is refused: a text, or an object with a code. Which of them is
// decided by the kind of error that the command returns. What else is known of the failure goes
// beside it, so that explain_failure() can tell what it means.
#pragma once

#include "base/service_error.h"
#include "json/json.h"

namespace torvane::commands {

struct Refusal {
  json::Value value;
  FailureFacts facts = {};
};

// Result: the error's text. Files that can't be used are told as {code, reason, message}.
Refusal refusal(const Error& error);

// ServiceResult: {code, reason, message, task_id, run_id, details}
Refusal refusal(const ServiceError& error);

// std::expected<T, SomeRecord>: the record.
template <class T>
Refusal refusal(const T& error) {
  auto value = json::to_value(error);
  return value ? Refusal{*std::move(value)} : refusal(value.error());
}

}  // namespace torvane::commands
