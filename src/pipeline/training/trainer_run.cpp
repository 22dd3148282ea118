#include "pipeline/training/trainer_run.h"

#include "engines/brush/output.h"
#include "engines/brush/run.h"
#include "engines/pipeline_error.h"
#include "pipeline/state/run_documents.h"
#include "presets/smaller_training.h"
#include "process/engine_process.h"
#include "reconstruction/colmap/model_reader.h"

namespace torvane::pipeline {
namespace {

using engines::BrushTrainingCheckpoint;

AlphaInterpretation alpha_of(const PipelineStateFile& state) {
  if (const auto& options = state.brush_training.execution_options) return options->alpha;
  return state.actual_transparency == true ? AlphaInterpretation::kTransparent
                                           : AlphaInterpretation::kRuntimeDefault;
}

// The trainer's own lines tell only what it has found.
Result<> note_gpu(const Path& log, const engines::TrainingGpu& gpu) {
  return TRY(process::open_engine_log(log))
      .write(fmt::format("[BrushGpu] {} {}\n", gpu.name.value_or("unverified"),
                         gpu.brush_device.value_or("automatic")));
}

Result<Path> train_once(Run& run, const engines::TrainingGpu& gpu,
                        const std::optional<TrustedInitialization>& initialization) {
  BrushTrainingCheckpoint& training = run.state.brush_training;
  const bool is_retry = training.oom_retry_started && !training.oom_retry_used;
  engines::EngineStep step = run.engine_step(is_retry ? "brush-retry.log" : "brush.log");
  std::optional<uint32_t> limit;
  step.observer = [&, show = run.context.show_engine(PipelineEngine::kBrush)](const auto& event) {
    const auto* line = std::get_if<process::OutputLine>(&event);
    if (const auto told = line ? engines::parse_memory_limit_line(line->line) : std::nullopt)
      limit = told;
    if (show) show(event);
  };
  TRY(note_gpu(step.log, gpu));
  engines::BrushTraining request{.dataset = run.dataset(),
                                 .export_folder = training_folder(run.paths, run.state),
                                 .preset = training.resolved->preset,
                                 .alpha = alpha_of(run.state),
                                 .gpu = gpu};
  if (initialization) {
    request.initial_sh_degree = initialization->identity.sh_degree;
    // Earlier versions had settings of their own for such a training.
    if (const ReshootRecipe* recipe = reshoot_recipe(run.state))
      request.warm_start = recipe->warm_parameters;
  }
  auto model = engines::run_trainer(step, request, run.context);
  if (model) training.splats_in_memory = limit;
  // A retry that the user has stopped is still to be done.
  if (is_retry && (model || !model.error().is_cancelled())) training.oom_retry_used = true;
  TRY(save_training_state(run.paths, run.state));
  return model;
}

std::optional<uint64_t> last_splat_count(const Error& error) {
  const EngineFailure* failure = error.engine_failure();
  return failure ? failure->last_splat_count : std::nullopt;
}

bool may_retry(const PipelineStateFile& state) {
  const BrushTrainingCheckpoint& training = state.brush_training;
  if (training.oom_retry_started || training.oom_retry_used) return false;
  const auto& policy = state.generation_policy;
  return policy ? policy->auto_retry_enabled : state.planner_enabled;
}

}  // namespace

bool ran_out_of_graphics_memory(const Error& error) {
  return engines::pipeline_error_code(error) == name_of(FailureClass::kBrushOutOfMemory);
}

Result<std::optional<presets::ResolvedBrushTrainingPreset>> smaller_trainer_settings(
    const Run& run, const Error& failure,
    const std::optional<TrustedInitialization>& initialization) {
  const uint64_t initial_splats =
      initialization
          ? initialization->identity.splat_count
          : TRY(reconstruction::read_colmap_count_header(run.dataset() / "sparse/0/points3D.bin"));
  return presets::oom_retry_preset(*run.state.brush_training.resolved, last_splat_count(failure),
                                   initial_splats);
}

Result<Path> run_brush_training(Run& run, const engines::TrainingGpu& gpu,
                                const std::optional<TrustedInitialization>& initialization) {
  run.context.report({.stage = PipelineStage::kTrainingSplats,
                      .substage = "training",
                      .fraction = 0,
                      .message = "训练图片准备完成，即将启动训练"});
  BrushTrainingCheckpoint& training = run.state.brush_training;
  TRY(verify_initialization_before_start(run.paths.root, run.dataset(), initialization,
                                         run.cancel()));

  auto model = train_once(run, gpu, initialization);
  if (model || !ran_out_of_graphics_memory(model.error()) || !may_retry(run.state)) return model;
  auto smaller = TRY(smaller_trainer_settings(run, model.error(), initialization));
  if (!smaller) return model;
  const auto last_splats = last_splat_count(model.error());
  run.report(PipelineStage::kTrainingSplats,
             fmt::format("[BrushRetry] reason=OutOfMemory from={} to={} lastReportedSplats={} "
                         "maxSplats={}，复用现有 SfM 和训练数据重试一次",
                         presets::shown_name(training.resolved->profile),
                         presets::shown_name(smaller->profile), last_splats.value_or(0),
                         smaller->preset.max_splats.value_or(0)));
  training.resolved = std::move(smaller);
  training.oom_retry_source_count = last_splats;
  training.oom_retry_started = true;
  TRY(save_training_state(run.paths, run.state));
  return train_once(run, gpu, initialization);
}

}  // namespace torvane::pipeline
