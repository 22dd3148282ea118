#include "pipeline/estimates/captures_estimate.h"

#include "media/panorama_sizes.h"
#include "media/video/video_frames.h"
#include "platform/processors.h"
#include "presets/reconstruction_settings.h"
#include "presets/resolution_plan.h"
#include "presets/training_preset.h"
#include "reconstruction/mapping/features.h"

namespace torvane::pipeline {
namespace {

media::PictureSize picture_size(const CaptureAnalysis& analysis) {
  const auto& images = analysis.image_sequence;
  return analysis.video ? media::display_size(*analysis.video)
                        : media::PictureSize{images->width, images->height};
}

// How the processor will find features, and whether in smaller pictures for want of memory.
std::pair<uint64_t, bool> feature_threads(const CaptureInput& capture,
                                          const CaptureAnalysis& analysis, Quality quality,
                                          std::optional<uint64_t> card_memory_mib) {
  const auto [width, height] = picture_size(analysis);
  const presets::PlannerResolutionPlan plan = presets::select_initial_brush_profile(
      quality, card_memory_mib, width, height, analysis.video.has_value());
  const bool panorama =
      media::resolve_input_projection_choice(capture.projection, analysis.projection_detection) ==
      VideoProjection::kEquirectangular;
  const media::PictureSize prepared =
      panorama ? media::PictureSize{width, height}
               : media::PictureSize{plan.working_width, plan.working_height};
  const uint32_t wanted = panorama
                              ? media::panorama_feature_width(width, quality)
                              : presets::automatic_quality_settings(quality).sfm_max_image_size;
  const auto limits = reconstruction::limits_within_free_memory(prepared, wanted);
  return {limits.threads, limits.max_image_size < wanted};
}

}  // namespace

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
  bool smaller_pictures = false;
  for (size_t i = 0; i < analyses.size(); ++i) {
    const CaptureAnalysis& analysis = analyses[i];
    const auto& images = analysis.image_sequence;
    const uint64_t pictures = images ? images->image_count : analysis.plan->estimated_frames;
    run.frame_count += pictures;
    matched.push_back(matched_capture(captures[i], pictures, quality));
    if (analysis.video) run.work.video_pixels += count_video_pixels(*analysis.video);
    if (!run.processor) continue;
    const auto [threads, smaller] = feature_threads(captures[i], analysis, quality, memory_mib);
    run.processor->feature_threads =
        std::min(run.processor->feature_threads, static_cast<double>(threads));
    smaller_pictures |= smaller;
  }
  run.work.pairs = presets::estimate_pairs(matched) - presets::estimate_pairs(project);
  if (run.frame_count == 0) return std::nullopt;
  run.frame_count += project_pictures;
  const CaptureAnalysis& first = analyses[0];
  run.from_images = analyses.size() > 1 || !first.video;
  if (!run.from_images && project_pictures == 0)
    run.video_frames = first.plan->bridge_source_frames.value_or(first.video->total_frames);
  const media::PictureSize size = picture_size(first);
  const presets::PlannerResolutionPlan plan = presets::select_initial_brush_profile(
      quality, memory_mib, size.width, size.height, first.video.has_value());
  run.working_width = plan.working_width;
  run.preset = preset ? preset : presets::brush_preset_for_plan(quality, memory_mib, plan);
  run.calibration_key = plan.policy_version;
  // Without a history of this machine the estimate is a general one.
  auto history = collect_runtime_history().value_or(std::vector<FinishedRun>());
  std::erase_if(history, [&](const FinishedRun& earlier) { return earlier.device != card.name; });
  RuntimeEstimate estimate = estimate_generation_time(run, history);
  if (smaller_pictures) estimate.warning = reconstruction::kSmallerForMemory;
  return estimate;
}

}  // namespace torvane::pipeline
