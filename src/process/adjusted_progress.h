// Work that is done in parts: what the steps of a part say of their progress, as part of the whole.
#pragma once

#include <utility>

#include "process/run_context.h"

namespace torvane::process {

// For as long as it lives, whoever follows the run hears every step as `adjust` has changed it.
class AdjustedProgress {
 public:
  template <class Adjust>
  AdjustedProgress(RunContext& run, Adjust adjust)
      : run_(run), whole_(std::exchange(run.progress, {})) {
    if (!whole_) return;
    run.progress = [this, adjust](StepProgress step) {
      adjust(step);
      whole_(step);
    };
  }
  AdjustedProgress(const AdjustedProgress&) = delete;
  ~AdjustedProgress() { run_.progress = std::move(whole_); }

 private:
  RunContext& run_;
  std::function<void(const StepProgress&)> whole_;
};

// Where only a count is known.
inline void take_fraction_from_count(StepProgress& step) {
  if (!step.fraction && step.total != 0)
    step.fraction = static_cast<float>(step.current) / static_cast<float>(step.total);
}

// For a part that goes from here to there, both from 0 to 1.
inline void place_in_whole(StepProgress& step, float from, float to) {
  if (step.fraction) step.fraction = from + (to - from) * *step.fraction;
}

// For one of several parts in which the same things are counted: "20 of 70" after a part of 15.
inline void count_in_whole(StepProgress& step, uint64_t before, uint64_t total) {
  step.current += before;
  step.total = total;
  step.fraction = static_cast<float>(step.current) / static_cast<float>(total);
}

}  // namespace torvane::process
