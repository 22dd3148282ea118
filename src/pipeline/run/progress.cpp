#include "pipeline/run/progress.h"

#include <algorithm>
#include <cmath>

#include "engines/brush/runtime_observer.h"

namespace torvane::pipeline {

using activity::EventKind;
using activity::PipelineEvent;
using process::StepProgress;
using namespace std::chrono_literals;

namespace {

// The part of a run's percentage that belongs to a stage.
struct Band {
  float start, end;
};

bool is_training_preparation(std::string_view substage) {
  for (std::string_view name : {"trainingPreparation", "trainingValidation", "trainingCheckpoint",
                                "panoramaTrainingPreparation", "panoramaTrainingValidation",
                                "panoramaFaces", "panoramaImageFaces"})
    if (substage == name) return true;
  return false;
}

Band band(PipelineStage stage, std::string_view substage) {
  switch (stage) {
    case PipelineStage::kCreated:
    case PipelineStage::kProbingVideo:
      return {0, 5};
    case PipelineStage::kPlanningFrames:
      return {5, 7};
    case PipelineStage::kExtractingFrames:
      return {7, 20};
    case PipelineStage::kExtractingFeatures:
      return {20, 32};
    case PipelineStage::kMatching:
      return {32, 45};
    case PipelineStage::kReconstructing:
      return {45, 58};
    case PipelineStage::kValidatingReconstruction:
      return {58, 60};
    case PipelineStage::kTrainingSplats:
      return is_training_preparation(substage) ? Band{60, 66} : Band{66, 98};
    case PipelineStage::kExporting:
      return {98, 100};
    case PipelineStage::kCompleted:
      return {100, 100};
    case PipelineStage::kFailed:
    case PipelineStage::kCancelled:
      return {0, 0};
  }
  return {0, 0};
}

bool is_count(const StepProgress& step) { return step.fraction || step.current || step.total; }

bool is_complete(const StepProgress& step) {
  return step.total ? step.current == step.total : step.fraction >= 1.0F;
}

}  // namespace

bool RunProgress::Flood::holds_back(const StepProgress& step, Instant at) {
  if (at - second >= 1s) {
    second = at;
    told = 0;
  }
  const bool news = step.current != last_current || step.total != last_total;
  if (told >= limit && !(news && is_complete(step))) {
    held_back = step;
    return true;
  }
  ++told;
  last_current = step.current;
  last_total = step.total;
  held_back.reset();
  return false;
}

RunProgress::RunProgress(Sink sink, Clock clock)
    : sink_(std::move(sink)), clock_(std::move(clock)) {}

void RunProgress::follow(process::RunContext& run) {
  run.progress = [this](const StepProgress& step) { report(step); };
  run.live_view = [this](PipelineEngine engine) {
    std::lock_guard lock(mutex_);
    return engines::observe_runtime(engine, [this, engine, work = work_](const auto& picture) {
      show_engine(work, engine, picture);
    });
  };
}

void RunProgress::report(const StepProgress& step) {
  const Instant at = clock_();
  std::lock_guard lock(mutex_);
  last_report_ = at;
  last_sign_of_life_.reset();
  if (step.source) source_ = *step.source;

  if (step.acceleration) {
    PipelineEvent event = new_event(EventKind::kCapability, at);
    event.engine = PipelineEngine::kColmap;
    event.message = step.message;
    event.acceleration = std::make_shared<process::ColmapAccelerationStatus>(*step.acceleration);
    return sink_(std::move(event));
  }
  const bool says_something =
      step.stage || !step.substage.empty() || !step.message.empty() || is_count(step);
  if (!says_something || (step.total && step.current > step.total)) return;

  if (!belongs_to_operation(step)) return begin_operation(step, at);
  if (is_count(step)) {
    if (!step.message.empty()) message_ = step.message;
    if (!counts_.holds_back(step, at)) tell(EventKind::kProgress, step, at);
  } else if (step.stage) {  // the run's own words, not an engine's
    message_ = step.message;
    tell(EventKind::kLog, step, at);
  } else if (!lines_.holds_back(step, at)) {
    tell(EventKind::kLog, step, at);
  }
}

bool RunProgress::belongs_to_operation(const StepProgress& step) const {
  return operation_.id > 0 && step.stage.value_or(stage_) == stage_ &&
         (step.substage.empty() || step.substage == substage_) &&
         source_ == operation_.source_id.value_or("");
}

void RunProgress::begin_operation(const StepProgress& step, Instant at) {
  tell_held_back(at);
  const PipelineStage stage = step.stage.value_or(stage_);
  const bool same_work = stage == stage_ && step.substage.empty();  // for another source
  if (!same_work) {
    substage_ = step.substage;
    ++work_;
  }
  stage_ = stage;
  operation_.id += 1;
  operation_.source_id.reset();
  if (!source_.empty()) operation_.source_id = source_;
  if (!same_work || !step.message.empty()) message_ = step.message;
  tell(EventKind::kStage, step, at);
}

void RunProgress::tell_held_back(Instant at) {
  if (const auto count = std::exchange(counts_.held_back, {}))
    tell(EventKind::kProgress, *count, at);
  if (const auto line = std::exchange(lines_.held_back, {})) tell(EventKind::kLog, *line, at);
}

void RunProgress::tell(EventKind kind, const StepProgress& step, Instant at) {
  const bool known = step.fraction && std::isfinite(*step.fraction);
  const float fraction = known ? std::clamp(*step.fraction, 0.0F, 1.0F) : 0;
  const auto [start, end] = band(stage_, substage_);
  const float overall = start + (end - start) * fraction;
  const float limit = stage_ == PipelineStage::kCompleted ? 100 : 99.9F;
  thousandths_ = std::max<uint64_t>(thousandths_, std::llround(std::min(overall, limit) * 1000.0));

  PipelineEvent event = new_event(kind, at);
  event.message = step.message.empty() ? message_ : step.message;
  if (step.unit == "files" && step.total)
    event.message += fmt::format("：{}/{}", step.current, step.total);
  if (step.warning) event.level = activity::EventLevel::kWarning;
  if (known) {
    // Preparing a training is the first part of its stage.
    event.stage_progress =
        is_training_preparation(substage_) ? (overall - 60) / 38 * 100 : fraction * 100;
  }
  event.indeterminate = !known;
  if (step.total) event.total = step.total;
  if (step.total || step.current) event.current = step.current;
  if (!step.unit.empty()) event.unit = step.unit;
  sink_(std::move(event));
}

PipelineEvent RunProgress::new_event(EventKind kind, Instant at) {
  PipelineEvent event;
  event.operation = operation_;
  event.sequence = ++sequence_;
  event.timestamp = now();
  event.kind = kind;
  event.stage = stage_;
  if (!substage_.empty()) event.substage = substage_;
  event.progress = static_cast<float>(thousandths_) / 1000;
  event.indeterminate = true;
  event.elapsed_ms = std::chrono::duration_cast<std::chrono::milliseconds>(at - start_).count();
  return event;
}

void RunProgress::tick() {
  const Instant at = clock_();
  std::lock_guard lock(mutex_);
  tell_held_back(at);
  if (operation_.id == 0 || at - last_report_ < 15s) return;
  if (last_sign_of_life_ && at - *last_sign_of_life_ < 30s) return;
  last_sign_of_life_ = at;
  const std::string start = message_.empty() ? "" : message_ + "。";
  PipelineEvent event = new_event(EventKind::kProgress, at);
  event.message = start + "此步骤可能耗时较长，请耐心等待";
  sink_(std::move(event));
}

void RunProgress::show_engine(uint64_t work, PipelineEngine engine,
                              const activity::RuntimeSnapshot& picture) {
  const Instant at = clock_();
  std::lock_guard lock(mutex_);
  if (work != work_) return;  // of a step that is over
  PipelineEvent event = new_event(EventKind::kRuntime, at);
  event.engine = engine;
  event.runtime = std::make_shared<activity::RuntimeSnapshot>(picture);
  sink_(std::move(event));
}

}  // namespace torvane::pipeline
