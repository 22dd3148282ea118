#include "pipeline/estimates/unfinished_run_estimate.h"

#include <cmath>

#include "base/numbers.h"
#include "pipeline/estimates/time_left.h"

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

// What the run has found out, else what is found now.
Result<MaterialAnalysis> look_at(const engines::EnginePaths& engines, const MaterialInput& material,
                                 const PipelineStateFile& state, process::RunContext& run) {
  const auto& sources = state.inputs->sources;
  const auto known = std::ranges::find(sources, material.id, &SourceCheckpoint::id);
  const bool has_facts =
      known != sources.end() && !known->names.empty() && (known->image_sequence || known->video);
  if (!has_facts)
    return analyze_material(engines, material, state.preset, state.generation_policy, run);
  MaterialAnalysis analysis{
      .id = material.id, .video = known->video, .image_sequence = known->image_sequence};
  analysis.plan.emplace().estimated_frames = known->names.size();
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
                                                const PipelineStateFile& state,
                                                const process::TrainerGpuDevice& card,
                                                process::RunContext& run) {
  const auto* materials =
      state.inputs ? std::get_if<MaterialInputs>(&state.inputs->request.value) : nullptr;
  if (!materials) return fail("The saved task inputs are missing");
  std::vector<MaterialAnalysis> captures;
  for (const MaterialInput& material : materials->items)
    captures.push_back(TRY(look_at(engines, material, state, run)));
  const SourceCheckpoint* project = find_source_project(state.inputs->sources);
  auto estimate = estimate_materials_generation_time(materials->items, captures, state.preset, card,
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
