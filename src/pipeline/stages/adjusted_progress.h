// A stage that works in parts: what the steps of a part say of their progress, as part of the
// whole.
#pragma once

#include <utility>

#include "process/run_context.h"

namespace torvane::pipeline {

// For as long as it lives, whoever follows the run hears every step as `adjust` has changed it.
class AdjustedProgress {
 public:
  template <class Adjust>
  AdjustedProgress(process::RunContext& run, Adjust adjust)
      : run_(run), whole_(std::exchange(run.progress, {})) {
    if (!whole_) return;
    run.progress = [this, adjust](process::StepProgress step) {
      adjust(step);
      whole_(step);
    };
  }
  AdjustedProgress(const AdjustedProgress&) = delete;
  ~AdjustedProgress() { run_.progress = std::move(whole_); }

 private:
  process::RunContext& run_;
  std::function<void(const process::StepProgress&)> whole_;
};

}  // namespace torvane::pipeline
