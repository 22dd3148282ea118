// Which of the known kinds a failure is of.
#pragma once

#include "base/error.h"
#include "statistics/event.h"

namespace torvane::statistics {

// `stage`: the run's latest. Nothing when the user has cancelled, or has chosen what can't be used.
std::optional<FailureKind> classify_failure(const Error& error, std::optional<Stage> stage);

}  // namespace torvane::statistics
