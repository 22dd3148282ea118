#include "pipeline/estimates/captures_estimate.h"

#include "media/video/video_frames.h"
#include "platform/processors.h"
#include "presets/resolution_plan.h"
#include "presets/training_preset.h"

namespace torvane::pipeline {

std::optional<RuntimeEstimate> estimate_materials_generation_time(
    const std::vector<CaptureInput>& captures, const std::vector<CaptureAnalysis>& analyses,
    Quality quality, const process::TrainerGpuDevice& card, uint64_t project_pictures,
    const std::optional<presets::ResolvedBrushTrainingPreset>& preset) {
  PlannedRun run{.quality = quality};
  const std::optional<uint64_t> memory_mib = card.total_memory_mb;
  if (!card.colmap_compatible)
    run.processor = {.threads = platform::free_threads(), .trains = card.is_processor()};
  // The project's own pictures have been compared with each other.
  const std::vector<presets::MatchedCapture> project{{project_pictures, true}};
  std::vector<presets::MatchedCapture> matched = project;
  for (size_t i = 0; i < analyses.size(); ++i) {
    const CaptureAnalysis& analysis = analyses[i];
    const auto& images = analysis.image_sequence;
    const uint64_t pictures = images ? images->image_count : analysis.plan->estimated_frames;
    run.frame_count += pictures;
    matched.push_back(matched_capture(captures[i], pictures, quality));
  }
  run.pairs = presets::estimate_pairs(matched) - presets::estimate_pairs(project);
  if (run.frame_count == 0) return std::nullopt;
  run.frame_count += project_pictures;
  const CaptureAnalysis& first = analyses[0];
  run.from_images = analyses.size() > 1 || !first.video;
  if (!run.from_images && project_pictures == 0)
    run.video_frames = first.plan->bridge_source_frames.value_or(first.video->total_frames);
  const media::PictureSize size =
      first.video ? media::display_size(*first.video)
                  : media::PictureSize{first.image_sequence->width, first.image_sequence->height};
  const presets::PlannerResolutionPlan plan = presets::select_initial_brush_profile(
      quality, memory_mib, size.width, size.height, first.video.has_value());
  run.working_width = plan.working_width;
  run.preset = preset ? preset : presets::brush_preset_for_plan(quality, memory_mib, plan);
  run.calibration_key = plan.policy_version;
  // Without a history of this machine the estimate is a general one.
  auto history = collect_runtime_history().value_or(std::vector<FinishedRun>());
  std::erase_if(history, [&](const FinishedRun& earlier) { return earlier.device != card.name; });
  return estimate_generation_time(run, history);
}

}  // namespace torvane::pipeline
