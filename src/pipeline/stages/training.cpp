#include "pipeline/stages/stages.h"
#include "pipeline/state/run_documents.h"
#include "pipeline/training/initial_model.h"
#include "pipeline/training/trained_model.h"
#include "pipeline/training/trainer_run.h"
#include "pipeline/training/trainer_settings.h"
#include "pipeline/training/training_fallback.h"
#include "platform/files.h"

namespace torvane::pipeline {
namespace {

Result<Path> train_model(Run& run) {
  const engines::TrainingGpu gpu = engines::choose_training_gpu(run.state.resolved_hardware);
  const auto initialization = TRY(place_initialization(run));
  TRY(settle_trainer_settings(run, gpu.total_memory_mb, initialization));
  TRY(save_training_state(run.paths, run.state));
  return run_brush_training(run, gpu, initialization);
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
