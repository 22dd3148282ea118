#include "statistics/planner_evaluation.h"

#include "base/text.h"

namespace torvane::statistics {
namespace {

using pipeline::CollectionTelemetry;
using pipeline::InputCheckpoint;
using pipeline::PreparedCapture;

// The source of a run that has a single one: plans of several can't be told as one.
const PreparedCapture* only_source(const InputCheckpoint& inputs) {
  const auto* captures = std::get_if<pipeline::CaptureInputs>(&inputs.request.value);
  if (!captures || captures->items.size() != 1 || !captures->items[0].identity) return nullptr;
  const pipeline::CaptureInput& capture = captures->items[0];
  const auto found = std::ranges::find_if(inputs.sources, [&](const PreparedCapture& source) {
    return source.id == capture.id && source.identity == capture.identity;
  });
  return found == inputs.sources.end() ? nullptr : &*found;
}

std::optional<media::PlannerFramePlanMetrics> frame_plan(const InputCheckpoint& inputs) {
  const auto* captures = std::get_if<pipeline::CaptureInputs>(&inputs.request.value);
  const auto& measured = inputs.telemetry;
  if (captures && captures->items.size() == 1 && measured && measured->frame_plan &&
      measured->source_id == captures->items[0].id &&
      measured->source_identity == captures->items[0].identity)
    return measured->frame_plan;
  const PreparedCapture* source = only_source(inputs);
  if (!source || !source->image_sequence) return std::nullopt;
  return media::compute_frame_plan_metrics(*source->image_sequence);
}

TrainerRunMetrics describe_training(const engines::BrushTrainingCheckpoint& training) {
  TrainerRunMetrics metrics{.oom_retry_used = training.oom_retry_used};
  if (training.initial_resolved) metrics.initial_profile = training.initial_resolved->profile;
  const presets::ResolvedBrushTrainingPreset& last = *training.resolved;
  metrics.final_profile = last.profile;
  metrics.detected_total_memory_mb = last.detected_total_memory_mb;
  metrics.max_resolution = last.preset.max_resolution;
  metrics.total_steps = last.preset.total_steps;
  metrics.refine_every = last.preset.refine_every;
  metrics.max_splats = last.preset.max_splats;
  if (const auto& growth = last.preset.densification) {
    metrics.growth_grad_threshold = growth->growth_grad_threshold;
    metrics.growth_select_fraction = growth->growth_select_fraction;
    metrics.growth_stop_iter = growth->growth_stop_iter;
  }
  return metrics;
}

}  // namespace

void add_planner_facts(PlannerEvaluation& evaluation, const pipeline::PipelineStateFile& state) {
  if (const auto& hardware = state.resolved_hardware)
    evaluation.gpu_vendor = value_of<process::GpuVendorClass>(lower_ascii(hardware->device_vendor))
                                .value_or(process::GpuVendorClass::kUnknown);
  if (state.brush_training.resolved) evaluation.brush = describe_training(state.brush_training);
  if (!state.inputs) return;
  evaluation.frame_plan = frame_plan(*state.inputs);
  if (!state.inputs->telemetry) return;
  const CollectionTelemetry& measured = *state.inputs->telemetry;
  if (measured.gpu_vendor) evaluation.gpu_vendor = measured.gpu_vendor;
  evaluation.initial_reconstruction = measured.initial_reconstruction;
  evaluation.bridge = measured.bridge;
}

}  // namespace torvane::statistics
