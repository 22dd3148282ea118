#include "pipeline/older_versions/saved_training.h"

#include "media/working_files.h"
#include "pipeline/inputs/authorized_paths.h"
#include "pipeline/older_versions/saved_dataset.h"
#include "pipeline/older_versions/saved_work.h"
#include "pipeline/run/sparse_model.h"
#include "pipeline/stages/publication.h"
#include "pipeline/stages/stages.h"
#include "pipeline/state/run_documents.h"
#include "pipeline/training/initial_model.h"
#include "pipeline/training/trained_model.h"
#include "pipeline/training/trainer_run.h"
#include "platform/random.h"
#include "reconstruction/colmap/camera.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/registration.h"
#include "reconstruction/colmap/validation_error.h"

namespace torvane::pipeline {
namespace {

using reconstruction::artifact_unavailable_error;

// Of captures that were added to a project it must be known how they are trained.
bool has_known_route(const Run& run) {
  const ReshootRecipe* recipe = reshoot_recipe(run.state);
  if (!recipe) return !run.project.reshoot;
  return recipe->actual.training == TrainingMode::kCold || recipe->normal_parameters_version == 1 ||
         recipe->warm_parameters;
}

Result<Path> find_dataset(const Run& run, const Path& sparse_model) {
  const auto cameras = TRY(reconstruction::read_colmap_cameras(sparse_model));
  const bool has_panoramas =
      std::ranges::any_of(cameras, &reconstruction::ColmapCameraRecord::is_equirectangular);
  Path dataset =
      has_panoramas ? run.paths.work_dir / "panorama-training" : dataset_folder(run.paths);
  TRY(resolve_initialization_path(run.paths.root, dataset));
  if (!platform::is_folder(dataset)) return artifact_unavailable_error();
  return dataset;
}

// The digest of the splats that a training begins with where the project doesn't keep it: of the
// model that the captures were added to, placed as this project's is.
Result<std::string> digest_source_splats(const Run& run, const ReshootRecipe& recipe) {
  const auto placement = gps_placement(run.state.gps);
  const auto recorded = json::read<json::Value>(recipe.init_georeference.value_or("null"));
  if (!recorded || *recorded != TRY(json::to_value(placement)) || !recipe.init_sha256)
    return artifact_unavailable_error();
  if (!placement) return *recipe.init_sha256;

  if (!run.project.reshoot) return artifact_unavailable_error();
  const Path& source = run.project.reshoot->source_final_ply;
  if (const auto& roots = run.context.authorized_roots)
    if (const auto allowed = authorize_material_path(source, *roots); !allowed)
      return fail(allowed.error().as_error());
  const auto found = TRY(reconstruction::identify_initialization(source, run.cancel()));
  if (found.identity.sha256 != recipe.init_sha256) return artifact_unavailable_error();
  const Path placed =
      run.paths.work_dir / fmt::format(".legacy-init-check-{}.ply", platform::random_uuid().text());
  const auto written = write_placed_splats(source, *placement, placed, run.cancel());
  auto digest = written ? sha256_file(placed, run.cancel()) : fail(written.error());
  TRY(platform::remove_file(placed));
  return digest;
}

// They lie in the dataset and, as a copy, beside it: where one is missing, the other restores it.
Result<std::optional<TrustedInitialization>> find_initialization(Run& run) {
  const ReshootRecipe* recipe = reshoot_recipe(run.state);
  if (!recipe || recipe->actual.training == TrainingMode::kCold) return std::nullopt;
  const Path used = run.dataset() / "init.ply";
  const Path kept = run.paths.work_dir / "legacy-training-init.ply";
  for (const Path& file : {used, kept}) TRY(resolve_initialization_path(run.paths.root, file));
  const bool is_used_there = platform::path_exists(used), is_kept = platform::path_exists(kept);
  if (!is_used_there && !is_kept) return artifact_unavailable_error();

  const auto identity =
      TRY(reconstruction::identify_initialization(is_used_there ? used : kept, run.cancel()))
          .identity;
  auto& known = run.state.brush_training.legacy_initialization_sha256;
  if (!known) known = TRY(digest_source_splats(run, *recipe));
  if (identity.sha256 != known ||
      (recipe->warm_parameters && recipe->warm_parameters->sh_degree != identity.sh_degree) ||
      (is_kept && TRY(sha256_file(kept, run.cancel())) != known))
    return artifact_unavailable_error();
  if (!is_used_there) TRY(media::copy_file(kept, used, run.cancel()));
  if (!is_kept) TRY(media::copy_file(used, kept, run.cancel()));
  return TrustedInitialization{
      .identity = identity,
      .coordinate_frame_id = recipe->init_georeference.value_or("legacy-verified-training-frame")};
}

// That dataset, settings and splats to begin with still belong to the sparse model. Gives these
// splats, which not all trainings have.
Result<std::optional<TrustedInitialization>> prove_saved_training(Run& run,
                                                                  const Path& sparse_model) {
  engines::BrushTrainingCheckpoint& training = run.state.brush_training;
  if (!has_known_route(run) || !run.state.frames || !run.state.frames->extracted_frames)
    return artifact_unavailable_error();
  const auto registration = TRY(
      reconstruction::check_sparse_registration(sparse_model, *run.state.frames->extracted_frames));
  run.saved_dataset = TRY(find_dataset(run, sparse_model));
  const std::string identity =
      TRY(identify_saved_dataset(run.dataset(), sparse_model, run.cancel()));
  if (training.legacy_dataset_identity.value_or(identity) != identity)
    return artifact_unavailable_error();
  auto initialization = TRY(find_initialization(run));
  const auto splats = initialization ? initialization->identity.splat_count : registration.points;
  if (training.resolved->preset.max_splats.value_or(UINT32_MAX) < splats)
    return artifact_unavailable_error();
  training.legacy_dataset_identity = identity;
  return initialization;
}

Result<TrainedModel> train_saved(Run& run,
                                 const std::optional<TrustedInitialization>& initialization) {
  run.state.stage = PipelineStage::kTrainingSplats;
  TRY(save_training_state(run.paths, run.state));
  TRY(archive_owned_initialization(run, initialization));
  const auto file = run_brush_training(
      run, engines::choose_training_gpu(run.state.resolved_hardware), initialization);
  auto model = file ? prove_model(run, *file) : fail(file.error());
  if (!model && !model.error().is_cancelled() && !model.error().io_kind())
    TRY(platform::remove_tree(training_folder(run.paths, run.state)));
  return model;
}

}  // namespace

Result<bool> finish_saved_training(Run& run, const Path& sparse_model) {
  engines::BrushTrainingCheckpoint& training = run.state.brush_training;
  if (run.state.inputs || run.state.brush_complete || !training.resolved) return false;
  const bool was_begun = training.legacy_dataset_identity.has_value();
  run.saved_model = sparse_model;
  const auto initialization = TRY(usable(prove_saved_training(run, sparse_model), run.cancel()));
  if (!initialization) {
    run.saved_dataset.reset();
    return false;
  }
  TRY(record_connection_proof(run, sparse_model));
  auto model = was_begun ? find_finished_model(run) : std::nullopt;
  if (!model) model = TRY(train_saved(run, *initialization));
  TRY(hand_over(run, *model));
  TRY(publish(run));
  return true;
}

Result<bool> finish_trained_project(Run& run, const Path& sparse_model,
                                    const std::optional<TrainedModel>& model) {
  run.saved_model = sparse_model;
  const auto placed = current_sparse_model(run);
  TRY(run.cancel().check());
  if (placed && model) {
    TRY(hand_over(run, *model));
    TRY(publish(run));
    return true;
  }
  // What was trained with a reconstruction that is gone has to be trained anew.
  const bool finished = placed && !model && TRY(finish_saved_training(run, *placed));
  run.saved_model.reset();
  return finished;
}

}  // namespace torvane::pipeline
