#include "pipeline/estimates/unfinished_run_estimate.h"

#include <cmath>

#include "base/numbers.h"
#include "pipeline/estimates/time_left.h"
#include "pipeline/inputs/input_paths.h"

namespace torvane::pipeline {
namespace {

// That the run goes on with.
struct Step {
  std::string_view name;
  PipelineStage stage;
};

Step next_step(const PipelineStateFile& state) {
  const bool has_frames = (state.frames && state.frames->extracted_frames.value_or(0) > 0) ||
                          (state.inputs && state.inputs->prepared);
  if (state.brush_complete) return {"结果发布", PipelineStage::kExporting};
  if (state.reconstruction_complete) return {"Brush 训练", PipelineStage::kTrainingSplats};
  if (state.matching_complete) return {"相机重建", PipelineStage::kReconstructing};
  if (state.features_complete) return {"顺序匹配", PipelineStage::kMatching};
  if (has_frames) return {"特征提取", PipelineStage::kExtractingFeatures};
  return {"画面提取", PipelineStage::kCreated};
}

std::vector<CaptureInput> captures_of(const PipelineStateFile& state, const Path& capture) {
  if (state.inputs) {
    const auto* materials = std::get_if<CaptureInputs>(&state.inputs->request.value);
    return materials ? materials->items : std::vector<CaptureInput>();
  }
  if (capture.empty()) return {};
  auto earlier = std::get<CaptureInputs>(single_input(capture).value).items;
  earlier[0].projection = state.video_projection;
  earlier[0].image_matching_strategy = state.image_matching_strategy;
  return earlier;
}

// What the run has found out, else what is found now.
Result<CaptureAnalysis> look_at(const engines::EnginePaths& engines, const CaptureInput& material,
                                const PipelineStateFile& state, process::RunContext& run) {
  CaptureAnalysis analysis{
      .id = material.id, .video = state.video, .image_sequence = state.image_sequence};
  uint64_t pictures = state.frames ? state.frames->extracted_frames.value_or(0) : 0;
  if (state.inputs) {
    const auto& sources = state.inputs->sources;
    const auto known = std::ranges::find(sources, material.id, &PreparedCapture::id);
    const bool is_known = known != sources.end();
    pictures = is_known ? known->names.size() : 0;
    analysis.video = is_known ? known->video : std::nullopt;
    analysis.image_sequence = is_known ? known->image_sequence : std::nullopt;
  }
  if (pictures == 0 || (!analysis.video && !analysis.image_sequence))
    return analyze_capture(engines, material, state.preset, state.generation_policy, run);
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

}  // namespace

Result<RuntimeEstimate> estimate_unfinished_run(const engines::EnginePaths& engines,
                                                const PipelineStateFile& state, const Path& capture,
                                                const process::TrainerGpuDevice& card,
                                                process::RunContext& run) {
  const std::vector<CaptureInput> materials = captures_of(state, capture);
  if (materials.empty()) return fail("The saved task inputs are missing");
  std::vector<CaptureAnalysis> captures;
  for (const CaptureInput& material : materials)
    captures.push_back(TRY(look_at(engines, material, state, run)));
  const PreparedCapture* project =
      state.inputs ? find_base_project(state.inputs->sources) : nullptr;
  auto estimate = estimate_materials_generation_time(materials, captures, state.preset, card,
                                                     project ? project->names.size() : 0,
                                                     settled_preset(state, card.total_memory_mb));
  if (!estimate) return fail("The saved task inputs are missing");

  const Step next = next_step(state);
  for (uint64_t* time :
       {&estimate->estimated_ms, &estimate->lower_bound_ms, &estimate->upper_bound_ms})
    *time = std::max<uint64_t>(
        1000, to_count(std::round(static_cast<double>(*time) * (1 - share_before(next.stage)))));
  estimate->basis = fmt::format("{}；从{}继续", estimate->basis, next.name);
  return *estimate;
}

}  // namespace torvane::pipeline
