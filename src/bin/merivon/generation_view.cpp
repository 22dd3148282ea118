#include "bin/merivon/generation_view.h"

#include "bin/merivon/reader.h"

namespace torvane::merivon {

using activity::PipelineEvent;

namespace {

std::string_view shown_stage(PipelineStage stage) {
  switch (stage) {
    case PipelineStage::kCreated:
      return "preparing";
    case PipelineStage::kProbingVideo:
      return "looking at the video";
    case PipelineStage::kPlanningFrames:
      return "choosing frames";
    case PipelineStage::kExtractingFrames:
      return "taking pictures";
    case PipelineStage::kExtractingFeatures:
      return "finding features";
    case PipelineStage::kMatching:
      return "matching pictures";
    case PipelineStage::kReconstructing:
      return "finding the cameras";
    case PipelineStage::kValidatingReconstruction:
      return "checking the cameras";
    case PipelineStage::kTrainingSplats:
      return "training the model";
    case PipelineStage::kExporting:
      return "saving the model";
    case PipelineStage::kCompleted:
    case PipelineStage::kFailed:
    case PipelineStage::kCancelled:
      return "ending";
  }
  return "";
}

// The trainer knows it best. Before it begins, how fast the run has been says little about its
// longest part.
std::optional<double> remaining_seconds(const tasks::TaskRecord& task, uint64_t expected_ms) {
  if (task.stage > PipelineStage::kTrainingSplats) return task.eta_seconds;
  if (task.stage == PipelineStage::kTrainingSplats && task.runtime && task.runtime->training &&
      task.runtime->training->remaining_seconds)
    return task.runtime->training->remaining_seconds;
  if (expected_ms > task.elapsed_ms)
    return static_cast<double>(expected_ms - task.elapsed_ms) / 1000;
  return task.eta_seconds;
}

}  // namespace

std::string GenerationView::living_line(const tasks::TaskRecord& task) const {
  std::string line = fmt::format("{:3.0f}%  {}", task.progress.value_or(0),
                                 shown_stage(task.stage.value_or(PipelineStage::kCreated)));
  if (task.current && task.unit)
    line += ", " + shown_count(*task.current, task.total.value_or(0), *task.unit);
  if (const auto seconds = remaining_seconds(task, expected_ms_))
    line += fmt::format(", {} left", shown_duration(static_cast<uint64_t>(*seconds * 1000)));
  return line;
}

void GenerationView::show(const tasks::TaskRecord& task) {
  for (const PipelineEvent& event : task.recent_events)
    if (event.sequence > told_) tell(event);
  told_ = task.sequence;
  line_.show(living_line(task));
}

void GenerationView::tell(const PipelineEvent& event) {
  if (!line_.visible()) {
    std::string stage(name_of(event.stage));
    stage[0] = static_cast<char>(std::toupper(stage[0]));
    return line_.say(fmt::format("{:6.2f}% {}: {}", event.progress, stage, event.message));
  }
  if (event.stage != stage_) enter(event.stage, event.elapsed_ms);
  if (event.level != activity::EventLevel::kInfo) line_.say(for_reader(event.message));
}

void GenerationView::enter(PipelineStage stage, uint64_t elapsed_ms) {
  const uint64_t took = elapsed_ms - std::exchange(stage_start_ms_, elapsed_ms);
  if (took >= 1000)
    line_.say(fmt::format("done: {}, {}", shown_stage(stage_), shown_duration(took)));
  stage_ = stage;
}

std::string shown_duration(uint64_t milliseconds) {
  const uint64_t seconds = (milliseconds + 500) / 1000;
  const uint64_t minutes = (seconds + 30) / 60;
  if (seconds < 90) return fmt::format("{} s", seconds);
  if (minutes < 90) return fmt::format("{} min", minutes);
  return fmt::format("{} h {} min", minutes / 60, minutes % 60);
}

}  // namespace torvane::merivon
