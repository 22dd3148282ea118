#include "pipeline/older_versions/reshoot_work.h"

#include <set>

#include "base/threads.h"
#include "engines/brush/run.h"
#include "media/extracted_frames.h"
#include "media/pictures/picture.h"
#include "media/working_images.h"
#include "pipeline/older_versions/saved_work.h"
#include "pipeline/reshoot/connection_proof.h"
#include "reconstruction/colmap/registration.h"
#include "reconstruction/colmap/validation_error.h"
#include "reconstruction/mapping/mapper_output.h"

namespace torvane::pipeline {
namespace {

using reconstruction::artifact_unavailable_error;

// Only panoramas need to be, which are cut into flat pictures later.
bool are_described(const ReshootRecipe& recipe) {
  const auto is_described = [&](const std::string& name) {
    return std::ranges::count(recipe.panorama_frames, name, &media::FrameOrigin::prepared_name) > 0;
  };
  return recipe.options.projection != VideoProjection::kEquirectangular ||
         std::ranges::all_of(recipe.new_names, is_described);
}

Result<std::vector<std::string>> find_pictures(const Run& run) {
  const ReshootState& saved = *run.state.reshoot;
  const std::vector<std::string>& names = saved.recipe->new_names;
  const bool is_known = run.state.input_type == ProjectInputType::kImages || run.state.video;
  if (!is_known || !are_described(*saved.recipe) || names.size() != saved.reshoot_frame_count ||
      !check_reshoot_history(run.state))  // a name leads elsewhere, or stands there twice
    return artifact_unavailable_error();
  const media::WorkingImages images = prepared_images(run.paths, added_photos_policy(run.state));
  TRY(parallel_for(
      names.size(), run.cancel(),
      [&](size_t i) -> Result<> {
        TRY(media::verify_saved_image(images, names[i], saved.has_alpha, run.cancel()));
        return {};
      },
      media::kDecodingThreads));
  return names;
}

Result<Path> find_sparse_model(const Run& run, uint64_t pictures) {
  const bool is_full =
      run.state.reshoot->recipe->actual.reconstruction == ReconstructionMode::kFull;
  return TRY(reconstruction::inspect_sparse_model_output(
                 run.paths.colmap_dir / (is_full ? "sparse-full" : "sparse"), pictures,
                 run.cancel()))
      .model;
}

// In which at least one of the pictures has found its place.
Result<Path> find_sparse_model_of(const Run& run, const std::vector<std::string>& pictures,
                                  uint64_t all_pictures) {
  const Path model = TRY(find_sparse_model(run, all_pictures));
  TRY(check_saved_model(run.paths, model, run.cancel()));
  const auto registered = TRY(reconstruction::read_registered_names(model));
  if (std::ranges::none_of(pictures,
                           [&](const std::string& name) { return registered.contains(name); }))
    return artifact_unavailable_error();
  return model;
}

// Each attempt had a folder of its own.
Result<TrainedModel> find_trained_model(const Run& run) {
  const ReshootRecipe& recipe = *run.state.reshoot->recipe;
  const auto file = engines::find_trainer_export(
      run.paths.brush_dir /
      fmt::format("attempt-{}-{}", recipe.reconstruction_fallbacks, recipe.training_fallbacks));
  if (!file) return artifact_unavailable_error();
  return prove_model(run, *file);
}

}  // namespace

std::optional<uint32_t> added_photos_policy(const PipelineStateFile& state) {
  const bool is_photos =
      state.input_type == ProjectInputType::kImages &&
      state.reshoot->recipe->options.projection != VideoProjection::kEquirectangular;
  return is_photos ? state.ordinary_image_preparation_version : std::nullopt;
}

Result<ReshootWork> inspect_reshoot_work(Run& run) {
  PipelineStateFile& state = run.state;
  const ReshootState& saved = *state.reshoot;
  ReshootWork found;
  if (state.brush_complete) {
    // Then the pictures aren't needed any more.
    const ReshootRecipe& recipe = *saved.recipe;
    const uint64_t pictures = recipe.source_names.size() + recipe.new_names.size();
    found.sparse_model = TRY(usable(find_sparse_model(run, pictures), run.cancel()));
    found.trained_model = TRY(usable(find_trained_model(run), run.cancel()));
    if (found.sparse_model && found.trained_model) return found;
    found = {};
  }
  if (saved.source_snapshot_complete && saved.supplemental_frames_complete)
    found.pictures =
        TRY(usable(find_pictures(run), run.cancel())).value_or(std::vector<std::string>());

  std::vector<std::string> all = saved.recipe->source_names;
  all.insert(all.end(), found.pictures.begin(), found.pictures.end());
  state.features_complete =
      saved.supplemental_features_complete && !found.pictures.empty() &&
      TRY(holds(check_saved_features(run.paths, all, run.cancel()), run.cancel()));
  state.matching_complete = saved.incremental_matching_complete && state.features_complete;
  if (saved.incremental_reconstruction_complete && state.matching_complete)
    found.sparse_model =
        TRY(usable(find_sparse_model_of(run, found.pictures, all.size()), run.cancel()));
  state.reconstruction_complete = found.sparse_model.has_value();
  if (state.matching_complete && !found.sparse_model)
    state.matching_complete = TRY(holds(check_saved_matches(run.paths), run.cancel()));
  if (found.sparse_model && state.brush_complete)
    found.trained_model = TRY(usable(find_trained_model(run), run.cancel()));
  state.brush_complete = found.trained_model.has_value();
  return found;
}

}  // namespace torvane::pipeline
