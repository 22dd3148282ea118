#include "pipeline/training/trained_model.h"

#include "engines/brush/run.h"
#include "pipeline/run/sparse_model.h"
#include "reconstruction/colmap/model_reader.h"

namespace torvane::pipeline {

Result<TrainedModel> prove_model(const Run& run, const Path& file) {
  const auto facts =
      TRY_CONTEXT(reconstruction::compute_gaussian_identity(file, run.cancel()),
                  "training_preparation_operation=validate_gaussian\npath_role=brush_candidate\n"
                  "io_substep=read_and_validate");
  return TrainedModel{.file = file, .facts = facts};
}

std::optional<TrainedModel> find_finished_model(const Run& run) {
  if (!run.state.brush_training.resolved) return std::nullopt;
  const auto file = engines::find_trainer_export(training_folder(run.paths, run.state));
  if (!file) return std::nullopt;
  auto model = prove_model(run, *file);
  return model ? std::optional(*std::move(model)) : std::nullopt;
}

Result<> hand_over(Run& run, const TrainedModel& model) {
  const Path sparse_model = TRY(current_sparse_model(run));
  project::ProjectOutput output{.final_ply = run.paths.root / run.project.model,
                                .file_size = model.facts.file_size,
                                .splat_count = model.facts.identity.splat_count};
  output.input_images = run.state.inputs ? count_pictures(run.inputs().sources)
                                         : run.state.frames->extracted_frames.value_or(0);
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

}  // namespace torvane::pipeline
