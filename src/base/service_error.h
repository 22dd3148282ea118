// The coded error that tasks, commands and agents see. It is made from an Error in one place, here.
#pragma once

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

  static ServiceError of(std::string code, std::string message);
  static ServiceError from(const Error& error);

  std::string text() const { return code + ": " + message; }
};

}  // namespace torvane
