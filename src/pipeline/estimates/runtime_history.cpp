#include "pipeline/estimates/runtime_history.h"

#include "pipeline/state/run_documents.h"
#include "presets/reconstruction_settings.h"
#include "project/catalog.h"
#include "project/project_documents.h"

namespace torvane::pipeline {
namespace {

uint64_t frame_count(const project::ProjectMetadata& metadata, const PipelineStateFile& state) {
  if (metadata.output) return metadata.output->input_images;
  return state.frames ? state.frames->extracted_frames.value_or(0) : 0;
}

uint32_t working_width(const PipelineStateFile& state) {
  if (state.resolution_plan) return state.resolution_plan->working_width;
  // 360° captures, and those of the user's own settings, have no plan.
  if (state.inputs && !state.inputs->sources.empty()) {
    const PreparedCapture& source = state.inputs->sources.front();
    if (source.working_dimensions) return source.working_dimensions->front();
    if (source.image_sequence) return source.image_sequence->width;
  }
  if (state.video) return state.video->width;
  return state.image_sequence ? state.image_sequence->width : 0;
}

std::optional<BrushTrainingProfile> trainer_profile(const PipelineStateFile& state) {
  const engines::BrushTrainingCheckpoint& training = state.brush_training;
  if (training.resolved) return training.resolved->profile;
  if (training.initial_resolved) return training.initial_resolved->profile;
  return std::nullopt;
}

presets::CaptureWork capture_work(const PipelineStateFile& state) {
  if (!state.inputs) return {};
  std::vector<presets::MatchedCapture> captures;
  uint64_t video_pixels = 0;
  for (const PreparedCapture& source : state.inputs->sources) {
    const CaptureInput* capture = find_capture(state.inputs->request, source.id);
    if (!capture) return {};
    captures.push_back(matched_capture(*capture, source.names.size(), state.preset));
    if (source.video) video_pixels += count_video_pixels(*source.video);
  }
  return {.pairs = presets::estimate_pairs(captures), .video_pixels = video_pixels};
}

}  // namespace

presets::MatchedCapture matched_capture(const CaptureInput& capture, uint64_t pictures,
                                        Quality quality) {
  const auto type = std::holds_alternative<VideoFile>(capture.source.value)
                        ? ProjectInputType::kVideo
                        : ProjectInputType::kImages;
  const auto order = presets::choose_image_matching(quality, true, type, pictures,
                                                    capture.image_matching_strategy);
  return {.pictures = pictures, .sequential = order.sequential};
}

uint64_t count_video_pixels(const engines::VideoInfo& video) {
  return video.total_frames * video.width * video.height;
}

Result<std::vector<FinishedRun>> collect_runtime_history() {
  const auto entries = TRY(project::load_project_index());
  std::vector<FinishedRun> runs;
  for (const auto& [id, folder] : entries) {
    const auto metadata = project::read_verified_metadata(folder, id);
    if (!metadata || metadata->status != ProjectSummaryStatus::kCompleted || metadata->imported ||
        metadata->reshoot || !metadata->duration_ms)
      continue;
    const auto state = load_pipeline_state(project::build_project_paths(id, folder));
    if (!state) continue;
    runs.push_back({.from_images = metadata->input_type == ProjectInputType::kImages,
                    .quality = metadata->quality,
                    .frame_count = frame_count(*metadata, *state),
                    .work = capture_work(*state),
                    .duration_ms = *metadata->duration_ms,
                    .working_width = working_width(*state),
                    .profile = trainer_profile(*state),
                    .calibration_key = state->resolution_policy_version,
                    .device = state->resolved_hardware ? state->resolved_hardware->device_name
                                                       : std::string()});
  }
  return runs;
}

}  // namespace torvane::pipeline
