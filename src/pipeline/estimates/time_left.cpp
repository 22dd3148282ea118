#include "pipeline/estimates/time_left.h"

#include <algorithm>
#include <cmath>

namespace torvane::pipeline {
namespace {

// The steps of a run, by the last stage of each, and the share of its time that is over then.
struct Step {
  PipelineStage last;
  double start, end;
};
constexpr PipelineStage kPublished = PipelineStage::kCancelled;  // or another end
constexpr Step kSteps[] = {{PipelineStage::kExtractingFrames, 0, 0.2},
                           {PipelineStage::kExtractingFeatures, 0.2, 0.32},
                           {PipelineStage::kMatching, 0.32, 0.45},
                           {PipelineStage::kValidatingReconstruction, 0.45, 0.6},
                           {PipelineStage::kTrainingSplats, 0.6, 0.98},
                           {kPublished, 0.98, 1}};

// However long a run was, its model is published as quickly.
constexpr double kPublication = 5;

// The figure follows a new pace so slowly: a trainer evaluates, refines, and is fast again.
constexpr double kInertia = 15;

const Step& step_of(PipelineStage stage) {
  return *std::ranges::find_if(kSteps, [&](const Step& step) { return stage <= step.last; });
}

double planned_seconds(const Step& step, double whole) {
  const double seconds = whole * (step.end - step.start);
  return step.last == kPublished ? std::min(seconds, kPublication) : seconds;
}

}  // namespace

double share_before(PipelineStage stage) { return step_of(stage).start; }

void TimeLeft::expect(PipelineStage stage, double seconds) {
  std::lock_guard lock(mutex_);
  whole_ = seconds / (1 - share_before(stage));
}

std::optional<double> TimeLeft::seconds_left(const activity::PipelineEvent& event) {
  std::lock_guard lock(mutex_);
  const Step& step = step_of(event.stage);
  const double at = static_cast<double>(event.elapsed_ms) / 1000;
  if (step_ != step.last) {
    step_ = step.last;
    step_start_ = at;
    training_end_.reset();
    if (step.last == kPublished) end_.reset();  // a few seconds, whatever was expected before
  }
  const double present = present_step(event, at);
  if (!whole_) return std::nullopt;

  double later = 0;
  for (const Step& other : kSteps)
    if (other.last > step.last) later += planned_seconds(other, *whole_);
  const double end = at + present + later;
  const double weight = end_ ? 1 - std::exp(-(at - last_) / kInertia) : 1;
  end_ = end_.value_or(end) + weight * (end - end_.value_or(end));
  last_ = at;
  return std::max(*end_ - at, later);
}

double TimeLeft::present_step(const activity::PipelineEvent& event, double at) {
  if (event.runtime && event.runtime->training && event.runtime->training->remaining_seconds) {
    if (!training_end_) end_.reset();  // what was expected before was a guess
    training_end_ = at + *event.runtime->training->remaining_seconds;
  }
  if (training_end_) return std::max(*training_end_ - at, 0.0);

  const Step& step = step_of(event.stage);
  const double spent = at - step_start_;
  const double planned = planned_seconds(step, whole_.value_or(0));
  const double done =
      std::clamp((event.progress / 100 - step.start) / (step.end - step.start), 0.0, 1.0);
  if (done == 0) return std::max(planned - spent, 0.0);
  const double trust = std::min(2 * done, 1.0);  // at first a pace says little
  return (1 - done) * (trust * spent / done + (1 - trust) * planned);
}

}  // namespace torvane::pipeline
