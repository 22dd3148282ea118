// What a step needs of the run that it works for. One argument is passed down instead of six.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>

#include "base/cancel_token.h"
#include "process/process_event.h"

namespace torvane::process {

// How far the current step is. Where nobody knows the total, it is 0.
struct StepProgress {
  uint64_t current = 0;
  uint64_t total = 0;
  std::string unit;  // "frames", "images", "steps"
};

struct RunContext {
  CancelToken cancel;
  // Hears where each engine run's log begins and how the run ended; may be empty.
  ProcessObserver events;
  std::function<void(const StepProgress&)> progress;
  std::atomic<int> active_processes = 0;

  void report(const StepProgress& step) const {
    if (progress) progress(step);
  }
};

}  // namespace torvane::process
