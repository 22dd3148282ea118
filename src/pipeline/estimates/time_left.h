// How long a generation that runs will still take. There is one forecast for all who show it. Each
// step counts with what the estimate gives it, the present one more and more by its own pace; and
// the figure moves slowly, however much the pace changes.
#pragma once

#include <mutex>

#include "activity/event.h"
#include "presets/time_baseline.h"

namespace torvane::pipeline {

// The share of a whole run that is over when this stage begins.
double share_before(PipelineStage stage);

class TimeLeft {
 public:
  void expect(const presets::StepTimes& steps);

  // To be called with every event of the run, in their order. Nothing before there is an estimate.
  std::optional<double> seconds_left(const activity::PipelineEvent& event);

 private:
  void follow(const activity::PipelineEvent& event, double at);
  double present_step(double at) const;

  std::mutex mutex_;  // over all below; times are seconds since the run began
  std::optional<presets::StepTimes> expected_;
  std::optional<PipelineStage> stage_;
  double share_ = 0;                         // of the present step that is done
  double heard_at_ = 0;                      // when that was told
  double seen_ = 0;                          // how much of the step was watched
  double seen_seconds_ = 0, seen_work_ = 0;  // how long its last parts took
  std::optional<double> end_;
  double last_ = 0;
};

}  // namespace torvane::pipeline
