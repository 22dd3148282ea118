#include "engines/brush_run.h"
#include "pipeline/stages/stages.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::pipeline {

Result<> train(Run& run) {
  run.report(PipelineStage::kTrainingSplats, "训练图片准备完成，即将启动训练", 0);
  const engines::TrainingGpu gpu = engines::choose_training_gpu(run.state.resolved_hardware, {});
  const engines::BrushTraining training{
      .dataset = run.dataset(),
      .export_folder = run.paths.brush_dir / "collection-training-0",
      .preset =
          presets::quality_brush_preset(run.state.preset, true, gpu.total_memory_mb, {}).preset,
      .gpu = gpu};
  run.candidate = TRY(engines::run_trainer(run.engine_step("brush.log"), training, run.context));
  const auto output = TRY(reconstruction::check_brush_output_ply(run.candidate));
  run.state.validated_output =
      project::ProjectOutput{.final_ply = run.paths.root / run.project.model,
                             .file_size = output.file_size,
                             .splat_count = output.splat_count};
  return {};
}

}  // namespace torvane::pipeline
