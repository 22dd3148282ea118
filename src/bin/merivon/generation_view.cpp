#include "bin/merivon/generation_view.h"

#include "bin/merivon/reader.h"

namespace torvane::merivon {

using activity::PipelineEvent;

namespace {

// The window names them in the same words.
std::string_view shown_stage(PipelineStage stage) {
  switch (stage) {
    case PipelineStage::kCreated:
      return "Preparing";
    case PipelineStage::kProbingVideo:
      return "Looking at the video";
    case PipelineStage::kPlanningFrames:
      return "Choosing frames";
    case PipelineStage::kExtractingFrames:
      return "Taking pictures";
    case PipelineStage::kExtractingFeatures:
      return "Finding features";
    case PipelineStage::kMatching:
      return "Matching pictures";
    case PipelineStage::kReconstructing:
      return "Finding the cameras";
    case PipelineStage::kValidatingReconstruction:
      return "Checking the cameras";
    case PipelineStage::kTrainingSplats:
      return "Training";
    case PipelineStage::kExporting:
      return "Saving the model";
    case PipelineStage::kCompleted:
    case PipelineStage::kFailed:
    case PipelineStage::kCancelled:
      return "Ending";
  }
  return "";
}

}  // namespace

std::string GenerationView::living_line(const tasks::TaskRecord& task) {
  if (task.eta_seconds) {
    const double spent = static_cast<double>(task.elapsed_ms) / 1000;
    share_done_ = std::max(share_done_, spent / (spent + std::max(*task.eta_seconds, 1.0)));
  }
  std::string line =
      fmt::format("{:3.0f}%  {}", 100 * share_done_,
                  for_reader(shown_stage(task.stage.value_or(PipelineStage::kCreated))));
  if (task.current && task.unit)
    line += ", " + shown_count(*task.current, task.total.value_or(0), *task.unit);
  if (task.eta_seconds)
    line += ", " + for_reader(fmt::format(
                       "{} left", shown_duration(static_cast<uint64_t>(*task.eta_seconds * 1000))));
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
    const std::string stage = capitalized(name_of(event.stage));
    return line_.say(fmt::format("{:6.2f}% {}: {}", event.progress, stage, event.message));
  }
  // Later stages come back to earlier ones, for more pictures for example.
  if (event.stage > stage_) enter(event.stage, event.elapsed_ms);
  if (event.level != activity::EventLevel::kInfo) line_.warn(event.message);
}

void GenerationView::enter(PipelineStage stage, uint64_t elapsed_ms) {
  const uint64_t took = elapsed_ms - std::exchange(stage_start_ms_, elapsed_ms);
  if (took >= 1000)
    line_.say(fmt::format("{}: done after {}", shown_stage(stage_), shown_duration(took)));
  stage_ = stage;
}

std::string capitalized(std::string_view name) {
  std::string text(name);
  text[0] = static_cast<char>(std::toupper(text[0]));
  return text;
}

std::string shown_duration(uint64_t milliseconds) {
  const uint64_t seconds = (milliseconds + 500) / 1000;
  const uint64_t minutes = (seconds + 30) / 60;
  if (seconds < 90) return fmt::format("{} s", seconds);
  if (minutes < 90) return fmt::format("{} min", minutes);
  return fmt::format("{} h {} min", minutes / 60, minutes % 60);
}

}  // namespace torvane::merivon
