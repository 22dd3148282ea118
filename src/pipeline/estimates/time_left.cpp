#include "pipeline/estimates/time_left.h"

#include <algorithm>
#include <cmath>

namespace torvane::pipeline {
namespace {

using presets::StepTimes;

// The steps of a run, by the last stage of each, and their part of its percentage.
struct Step {
  PipelineStage last;
  double start, end;
  double StepTimes::*expected = nullptr;
};
constexpr PipelineStage kPublished = PipelineStage::kCancelled;  // or another end
constexpr Step kSteps[] = {
    {PipelineStage::kExtractingFrames, 0, 0.2, &StepTimes::pictures},
    {PipelineStage::kExtractingFeatures, 0.2, 0.32, &StepTimes::features},
    {PipelineStage::kMatching, 0.32, 0.45, &StepTimes::matching},
    {PipelineStage::kValidatingReconstruction, 0.45, 0.6, &StepTimes::cameras},
    {PipelineStage::kTrainingSplats, 0.6, 0.98, &StepTimes::training},
    {kPublished, 0.98, 1}};

// When so much of a step was seen, its pace counts more than the estimate; and its latest part more
// than what was before.
constexpr double kTrial = 0.05, kMemory = 0.1;

// The figure follows a new pace so slowly: a trainer evaluates, refines, and is fast again.
constexpr double kInertia = 15;

const Step& step_of(PipelineStage stage) {
  return *std::ranges::find_if(kSteps, [&](const Step& step) { return stage <= step.last; });
}

// Nothing where the event doesn't tell. Preparing a training is none of its steps.
std::optional<double> share_done(const activity::PipelineEvent& event) {
  if (event.stage != PipelineStage::kTrainingSplats) {
    const Step& step = step_of(event.stage);
    return std::clamp((event.progress / 100 - step.start) / (step.end - step.start), 0.0, 1.0);
  }
  if (event.unit != "steps" || !event.current || event.total.value_or(0) == 0) return std::nullopt;
  return std::min(static_cast<double>(*event.current) / static_cast<double>(*event.total), 1.0);
}

// The share of the time that is over then. The first steps of a training look at small photos and
// have few splats to draw: they take a fifth of the time of the later ones.
double time_after(double share, PipelineStage stage) {
  if (stage != PipelineStage::kTrainingSplats) return share;
  constexpr std::pair<double, double> kCurve[] = {{0, 0}, {0.15, 0.03}, {0.3, 0.09}, {1, 1}};
  const auto* after = std::ranges::find_if(kCurve + 1, kCurve + 3,
                                           [&](const auto& point) { return share <= point.first; });
  const auto [x0, y0] = after[-1];
  const auto [x1, y1] = *after;
  return y0 + (y1 - y0) * (share - x0) / (x1 - x0);
}

double seconds_for(const Step& step, const StepTimes& times) {
  return (step.expected ? times.*step.expected : presets::kPublicationMillis) / 1000;
}

}  // namespace

double share_before(PipelineStage stage) { return step_of(stage).start; }

void TimeLeft::expect(const StepTimes& steps) {
  std::lock_guard lock(mutex_);
  expected_ = steps;
}

std::optional<double> TimeLeft::seconds_left(const activity::PipelineEvent& event) {
  std::lock_guard lock(mutex_);
  const double at = static_cast<double>(event.elapsed_ms) / 1000;
  follow(event, at);
  if (!expected_) return std::nullopt;

  double later = 0;
  for (const Step& other : kSteps)
    if (other.last > step_of(event.stage).last) later += seconds_for(other, *expected_);
  const double end = at + present_step(at) + later;
  const double weight = end_ ? 1 - std::exp(-(at - last_) / kInertia) : 1;
  end_ = end_.value_or(end) + weight * (end - end_.value_or(end));
  last_ = at;
  return std::max(*end_ - at, later);
}

void TimeLeft::follow(const activity::PipelineEvent& event, double at) {
  const Step& step = step_of(event.stage);
  const bool is_new_stage = stage_ != event.stage;
  if (!stage_ || step_of(*stage_).last != step.last) {
    share_ = seen_ = seen_seconds_ = seen_work_ = 0;
    if (step.last == kPublished) end_.reset();  // a few seconds, whatever was expected before
  }
  stage_ = event.stage;
  const double share = share_done(event).value_or(share_);
  const double work = time_after(share, event.stage) - time_after(share_, event.stage);
  // Stages begin with a leap, and the first report comes after preparations: neither tells a pace.
  if (work > 0 && share_ > 0 && !is_new_stage) {
    const double remembered = std::exp(-work / kMemory);
    seen_seconds_ = remembered * seen_seconds_ + at - heard_at_;
    seen_work_ = remembered * seen_work_ + work;
    seen_ += share - share_;
  }
  if (work != 0 || is_new_stage) heard_at_ = at;
  share_ = share;  // less than before when a training begins again
}

double TimeLeft::present_step(double at) const {
  const double expected = seconds_for(step_of(*stage_), *expected_);
  const double at_this_pace = seen_work_ > 0 ? seen_seconds_ / seen_work_ : expected;
  const double whole = std::lerp(at_this_pace, expected, std::exp(-seen_ / kTrial));
  return std::max((1 - time_after(share_, *stage_)) * whole - (at - heard_at_), 0.0);
}

}  // namespace torvane::pipeline
