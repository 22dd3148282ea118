// What a page tells the user when something has failed.
#pragma once

#include "commands/services.h"
#include "wording/failure.h"

namespace torvane::commands {

// As a refused command, a task or a project tells it.
struct ExplainFailure {
  std::string code;
  std::string message;
  std::optional<FailureFacts> facts;
  wording::Language language = wording::Language::kEnglish;
  static const json::Type& json();
};

Result<wording::Failure> explain_failure(Services& services, const ExplainFailure& failure);

}  // namespace torvane::commands
