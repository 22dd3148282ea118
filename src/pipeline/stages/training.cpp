#include "engines/brush_run.h"
#include "pipeline/artifacts/stage_manifests.h"
#include "pipeline/run/sparse_model.h"
#include "pipeline/stages/stages.h"
#include "pipeline/state/run_documents.h"
#include "pipeline/training/initial_model.h"
#include "pipeline/training/trainer_run.h"
#include "pipeline/training/trainer_settings.h"
#include "pipeline/training/training_fallback.h"
#include "platform/files.h"
#include "reconstruction/colmap/model_reader.h"

namespace torvane::pipeline {
namespace {

using reconstruction::IdentifiedGaussian;

struct TrainedModel {
  Path file;
  IdentifiedGaussian facts;
};

Result<TrainedModel> prove_model(const Run& run, const Path& file) {
  const auto facts =
      TRY_CONTEXT(reconstruction::compute_gaussian_identity(file, run.cancel()),
                  "training_preparation_operation=validate_gaussian\npath_role=brush_candidate\n"
                  "io_substep=read_and_validate");
  return TrainedModel{.file = file, .facts = facts};
}

// The model of an earlier run that ended before it was published, even if that run had no time to
// say that it was finished: a training that fails leaves no model.
std::optional<TrainedModel> find_finished_model(const Run& run) {
  if (!run.state.brush_training.resolved) return std::nullopt;
  const auto file = engines::find_trainer_export(training_folder(run.paths, run.state));
  if (!file) return std::nullopt;
  auto model = prove_model(run, *file);
  return model ? std::optional(*std::move(model)) : std::nullopt;
}

Result<Path> train_model(Run& run) {
  const engines::TrainingGpu gpu = engines::choose_training_gpu(run.state.resolved_hardware, {});
  const auto initialization = TRY(place_initialization(run));
  TRY(settle_trainer_settings(run, gpu.total_memory_mb, initialization));
  TRY(save_training_state(run.paths, run.state));
  run.context.report({.stage = PipelineStage::kTrainingSplats,
                      .substage = "training",
                      .fraction = 0,
                      .message = "训练图片准备完成，即将启动训练"});
  return run_brush_training(run, gpu, initialization);
}

// What publication needs to know.
Result<> hand_over(Run& run, const TrainedModel& model) {
  const Path sparse_model = TRY(current_sparse_model(run));
  project::ProjectOutput output{.final_ply = run.paths.root / run.project.model,
                                .file_size = model.facts.file_size,
                                .splat_count = model.facts.identity.splat_count};
  for (const SourceCheckpoint& source : run.inputs().sources)
    output.input_images += source.names.size();
  output.registered_images =
      TRY(reconstruction::read_colmap_count_header(sparse_model / "images.bin"));
  output.points3d = TRY(reconstruction::read_colmap_count_header(sparse_model / "points3D.bin"));
  if (output.input_images > 0)
    output.registered_ratio = static_cast<double>(output.registered_images) / output.input_images;
  run.candidate = model.file;
  run.state.validated_output = std::move(output);
  run.state.brush_complete = true;
  return {};
}

}  // namespace

Result<> train(Run& run) {
  if (const auto finished = find_finished_model(run)) return hand_over(run, *finished);
  TRY(run.cancel().check());
  if (run.state.brush_complete) {
    // The next run trains again.
    run.state.brush_complete = false;
    TRY(save_training_state(run.paths, run.state));
    return fail("Missing completed Brush output");
  }

  std::optional<Error> earlier;
  while (true) {
    const Result<Path> file = train_model(run);
    const auto model = file ? prove_model(run, *file) : fail(file.error());
    if (model) return hand_over(run, *model);

    const Error& failure = model.error();
    if (failure.is_cancelled() || failure.io_kind())
      return fail(with_earlier_failure(run, failure, earlier));
    TRY(platform::remove_tree(training_folder(run.paths, run.state)));
    const bool another_way_may_help = file || ran_out_of_graphics_memory(failure);
    if (!another_way_may_help || !TRY(take_training_fallback(run, failure)))
      return fail(with_earlier_failure(run, failure, earlier));
    if (const auto saved = save_training_state(run.paths, run.state); !saved)
      return fail(with_earlier_failure(run, saved.error(), failure));
    run.report(PipelineStage::kTrainingSplats, "当前方案未能完成，正在自动改用更耗时的方案。", 0);
    earlier = failure;
  }
}

}  // namespace torvane::pipeline
