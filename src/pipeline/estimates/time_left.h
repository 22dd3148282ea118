// How long a generation that runs will still take. There is one forecast for all who show it. The
// steps to come count with what the estimate gives them, the present one more and more by its own
// pace; and the figure moves slowly, however much the pace changes.
#pragma once

#include <mutex>

#include "activity/event.h"

namespace torvane::pipeline {

// The share of a whole run's time that is over when this stage begins.
double share_before(PipelineStage stage);

class TimeLeft {
 public:
  // By an estimate of all that was left when this stage began.
  void expect(PipelineStage stage, double seconds);

  // To be called with every event of the run, in their order. Nothing before there is an estimate.
  std::optional<double> seconds_left(const activity::PipelineEvent& event);

 private:
  double present_step(const activity::PipelineEvent& event, double at);

  std::mutex mutex_;             // over all below; times are seconds since the run began
  std::optional<double> whole_;  // what a run like this takes from its first step to its last
  std::optional<PipelineStage> step_;
  double step_start_ = 0;
  std::optional<double> training_end_;  // by what the trainer has told last
  std::optional<double> end_;
  double last_ = 0;
};

}  // namespace torvane::pipeline
