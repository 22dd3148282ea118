// The coded error that tasks, commands and agents see. It is made from an Error in one place, here.
#pragma once

#include <expected>
#include <optional>
#include <string>

#include "base/error.h"
#include "base/uuid.h"

namespace torvane {

struct ServiceError {
  std::string code;  // UPPER_SNAKE_CASE
  std::optional<std::string> reason;
  std::string message;
  std::optional<Uuid> task_id;
  std::optional<Uuid> run_id;
  std::optional<std::string> details;  // a JSON document
  // What it was made from, for wording/failure.h. Callers are told nothing of it.
  std::optional<Error> cause;

  static ServiceError of(std::string code, std::string message);

  ServiceError() = default;
  // Implicit, so that TRY() takes the library's errors into a function that gives a ServiceResult.
  ServiceError(const Error& error);

  std::string text() const { return code + ": " + message; }
  // For functions that give a Result: what it was made from, ...
  Error as_error() const { return cause.value_or(coded()); }
  // ... or the same failure as "TASK_BUSY: ...".
  Error coded() const;
};

template <class T = void>
using ServiceResult = std::expected<T, ServiceError>;

// return fail("TASK_BUSY", "...");
inline std::unexpected<ServiceError> fail(std::string code, std::string message) {
  return std::unexpected(ServiceError::of(std::move(code), std::move(message)));
}

}  // namespace torvane
