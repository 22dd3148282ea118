#include "pipeline/estimates/unfinished_run_estimate.h"

#include <cmath>

#include "base/numbers.h"
#include "pipeline/estimates/time_left.h"
#include "pipeline/inputs/input_paths.h"

namespace torvane::pipeline {
namespace {

std::string_view name_of_next(PipelineStage stage) {
  if (stage == PipelineStage::kExporting) return "结果发布";
  if (stage == PipelineStage::kTrainingSplats) return "Brush 训练";
  if (stage == PipelineStage::kReconstructing) return "相机重建";
  if (stage == PipelineStage::kMatching) return "顺序匹配";
  return stage == PipelineStage::kExtractingFeatures ? "特征提取" : "画面提取";
}

// Of captures that an earlier version was adding to a project. Today's stand among the inputs.
const ReshootState* earlier_reshoot(const PipelineStateFile& state) {
  return state.reshoot && !state.inputs ? &*state.reshoot : nullptr;
}

std::vector<CaptureInput> captures_of(const PipelineStateFile& state, const Path& capture) {
  if (state.inputs) {
    const auto& request = state.inputs->request.value;
    if (const auto* imported = std::get_if<ReconstructionInput>(&request))
      return {{.id = "colmap", .source = {ImageFolder{imported->input.images}}}};
    return std::get<CaptureInputs>(request).items;
  }
  if (capture.empty()) return {};
  auto earlier = std::get<CaptureInputs>(single_input(capture).value).items;
  earlier[0].projection = state.video_projection;
  earlier[0].image_matching_strategy = state.image_matching_strategy;
  return earlier;
}

// What the run has found out, else what is found now.
Result<CaptureAnalysis> look_at(const engines::EnginePaths& engines, const CaptureInput& capture,
                                const PipelineStateFile& state, process::RunContext& run) {
  CaptureAnalysis analysis{
      .id = capture.id, .video = state.video, .image_sequence = state.image_sequence};
  uint64_t pictures = state.frames ? state.frames->extracted_frames.value_or(0) : 0;
  if (const auto* reshoot = earlier_reshoot(state)) pictures = reshoot->reshoot_frame_count;
  if (state.inputs) {
    const auto& sources = state.inputs->sources;
    const auto known = std::ranges::find(sources, capture.id, &PreparedCapture::id);
    const bool is_known = known != sources.end();
    pictures = is_known ? known->names.size() : 0;
    analysis.video = is_known ? known->video : std::nullopt;
    analysis.image_sequence = is_known ? known->image_sequence : std::nullopt;
  }
  if (pictures == 0 || (!analysis.video && !analysis.image_sequence))
    return analyze_capture(engines, capture, state.preset, state.generation_policy, run);
  analysis.plan.emplace().estimated_frames = pictures;
  return analysis;
}

// What the trainer will be told, as far as the run has settled it; else the estimate chooses.
std::optional<presets::ResolvedBrushTrainingPreset> settled_preset(
    const PipelineStateFile& state, std::optional<uint64_t> memory_mib) {
  if (state.brush_training.resolved) return state.brush_training.resolved;
  if (const auto& plan = state.resolution_plan)
    return presets::brush_profile_preset(plan->brush_initial_profile, memory_mib,
                                         plan->brush_initial_max_resolution);
  if (state.planner_enabled) return std::nullopt;
  return presets::quality_brush_preset(state.preset, false, memory_mib, {});
}

// Of the project that the captures join.
uint64_t count_base_pictures(const PipelineStateFile& state) {
  if (const auto* reshoot = earlier_reshoot(state)) return reshoot->source_image_count;
  const PreparedCapture* project =
      state.inputs ? find_base_project(state.inputs->sources) : nullptr;
  return project ? project->names.size() : 0;
}

}  // namespace

PipelineStage next_stage(const PipelineStateFile& state) {
  const ReshootState* earlier = earlier_reshoot(state);
  const ReshootState joined = earlier ? *earlier : ReshootState();
  const bool has_frames = state.frames && state.frames->extracted_frames > 0u;
  if (state.brush_complete) return PipelineStage::kExporting;
  if (state.reconstruction_complete || joined.incremental_reconstruction_complete ||
      (state.inputs && state.inputs->imported_reconstruction))
    return PipelineStage::kTrainingSplats;
  if (state.matching_complete || joined.incremental_matching_complete)
    return PipelineStage::kReconstructing;
  if (state.features_complete || joined.supplemental_features_complete)
    return PipelineStage::kMatching;
  if (earlier ? joined.supplemental_frames_complete
              : has_frames || (state.inputs && state.inputs->prepared))
    return PipelineStage::kExtractingFeatures;
  return PipelineStage::kExtractingFrames;
}

Result<RuntimeEstimate> estimate_unfinished_run(const engines::EnginePaths& engines,
                                                const PipelineStateFile& state, const Path& capture,
                                                const process::TrainerGpuDevice& card,
                                                process::RunContext& run) {
  const std::vector<CaptureInput> captures = captures_of(state, capture);
  if (captures.empty()) return fail("The saved task inputs are missing");
  std::vector<CaptureAnalysis> analyses;
  for (const CaptureInput& capture : captures)
    analyses.push_back(TRY(look_at(engines, capture, state, run)));
  auto estimate = estimate_materials_generation_time(captures, analyses, state.preset, card,
                                                     count_base_pictures(state),
                                                     settled_preset(state, card.total_memory_mb));
  if (!estimate) return fail("The saved task inputs are missing");

  const PipelineStage next = next_stage(state);
  if (next > PipelineStage::kExtractingFeatures) estimate->warning.clear();
  for (uint64_t* time :
       {&estimate->estimated_ms, &estimate->lower_bound_ms, &estimate->upper_bound_ms})
    *time = std::max<uint64_t>(
        1000, to_count(std::round(static_cast<double>(*time) * (1 - share_before(next)))));
  estimate->basis = fmt::format("{}；从{}继续", estimate->basis, name_of_next(next));
  return *estimate;
}

}  // namespace torvane::pipeline
