#include "pipeline/artifacts/stage_manifests.h"

#include "base/sha256.h"
#include "engines/brush/run.h"
#include "json/json.h"
#include "media/extracted_frames.h"
#include "media/pictures/picture_header.h"
#include "pipeline/artifacts/training_dataset.h"
#include "pipeline/reshoot/snapshot/snapshot.h"
#include "pipeline/reshoot/snapshot/source_base.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/validated_model.h"
#include "reconstruction/colmap/validation_error.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::pipeline {
namespace {

using reconstruction::artifact_unavailable_error;
using reconstruction::ColmapDatabaseFingerprint;

Result<ArtifactManifest> finish(const ManifestRequest& request, uint64_t expected_count,
                                std::optional<std::string> semantic_identity,
                                std::vector<ArtifactFile> files) {
  return build_artifact_manifest(request.attempt_id, request.upstream_identity, expected_count,
                                 std::move(semantic_identity), std::move(files));
}

// Only those that were touched since the last manifest are read.
Result<std::vector<ArtifactFile>> fingerprint_pictures(const ManifestRequest& request,
                                                       const std::vector<Path>& pictures,
                                                       const char* stage) {
  const auto& kept = request.state.artifact_manifests.entries;
  const auto earlier = kept.find(stage);
  return fingerprint_artifact_files(request.paths.root, pictures, request.cancel,
                                    {.earlier = earlier == kept.end() ? nullptr : &earlier->second,
                                     .read = request.digests,
                                     .reading = request.reading});
}

Result<Path> find_picture(const Path& folder, const std::string& name) {
  Path picture = TRY(reconstruction::resolve_contained_file(folder, name));
  if (media::read_picture_header(picture).size.width == 0) return artifact_unavailable_error();
  return picture;
}

// What an addition has frozen of the project that it joins, but for the pictures: those are among
// its own. Runs of the first versions have only what COLMAP begins with.
Result<std::vector<Path>> frozen_files(const ManifestRequest& request) {
  const auto& reshoot = request.state.reshoot;
  const Path snapshot = request.paths.work_dir / kReshootSnapshotFolder;
  const Path description = snapshot / "snapshot.json";
  if (!reshoot) return std::vector<Path>();
  if (reshoot->snapshot_v3_ready || platform::path_exists(description)) {
    TRY(validate_reshoot_snapshot(snapshot));
    auto files = TRY(reconstruction::locate_colmap_model_files(snapshot / kSnapshotModel));
    files.push_back(description);
    files.push_back(snapshot / kSnapshotDatabase);
    return files;
  }
  if (!reshoot->source_snapshot_complete) return std::vector<Path>();
  TRY(reconstruction::load_validated_sparse_model(base_model(request.paths)));
  auto files = TRY(reconstruction::locate_colmap_model_files(base_model(request.paths)));
  files.push_back(base_database(request.paths));
  return files;
}

Result<ArtifactManifest> build_database_manifest(const ManifestRequest& request, uint64_t count,
                                                 const std::string& fingerprint) {
  std::vector<ArtifactFile> files = {TRY(
      fingerprint_artifact_file(request.paths.root, database_path(request.paths), request.cancel))};
  return finish(request, count, fingerprint, std::move(files));
}

}  // namespace

std::string source_preparation_identity(const PipelineStateFile& state) {
  Sha256 identity;
  identity.add_text("source-preparation-v1");
  const InputCheckpoint& inputs = *state.inputs;
  identity.add_text(inputs.ordinary_image_preparation_version ? "ordinary-image-preparation-v1"
                                                              : "");
  identity.add_text(
      fmt::format("camera-grouping-policy-v{}", inputs.camera_grouping_policy_version.value_or(0)));
  for (const PreparedCapture& source : inputs.sources) {
    identity.add_text(source.id);
    identity.add_text(source.identity);
    identity.add_text(name_of(source.projection));
    identity.add_number<uint64_t>(source.names.size());
    for (const std::string& name : source.names) identity.add_text(name);
  }
  return identity.hex();
}

Result<std::string> trainer_recipe_identity(const PipelineStateFile& state) {
  const engines::BrushTrainingCheckpoint& training = state.brush_training;
  return sha256_text(fmt::format(R"(["brush-candidate-recipe-v2",{},{},{},{}])",
                                 TRY(json::compact_text(training.resolved)),
                                 TRY(json::compact_text(training.execution_options)),
                                 TRY(json::compact_text(state.resolution_plan)),
                                 TRY(json::compact_text(training.dataset_identity))));
}

Result<ArtifactManifest> build_prepared_manifest(const ManifestRequest& request) {
  std::vector<Path> pictures;
  std::set<std::string_view> names;
  for (const PreparedCapture& source : request.state.inputs->sources) {
    if (source.names.empty()) return artifact_unavailable_error();
    for (const std::string& name : source.names) {
      TRY(request.cancel.check());
      if (!names.insert(name).second) return artifact_unavailable_error();
      pictures.push_back(TRY(find_picture(request.paths.frames_dir, name)));
      pictures.push_back(TRY(find_picture(request.paths.colmap_frames_dir, name)));
    }
  }
  if (platform::path_exists(request.paths.masks_dir)) {
    if (!TRY(platform::link_status(request.paths.masks_dir)).is_folder())
      return fail(Error::unsupported_path(request.paths.masks_dir));
    for (const Path& mask : TRY(media::list_files_with_extension(request.paths.masks_dir, ".png")))
      pictures.push_back(mask);
  }
  auto files = TRY(fingerprint_pictures(request, pictures, "prepared"));
  std::ranges::move(TRY(fingerprint_artifact_files(request.paths.root, TRY(frozen_files(request)),
                                                   request.cancel, {.read = request.digests})),
                    std::back_inserter(files));
  const uint64_t count = files.size();
  return finish(request, count, {}, std::move(files));
}

Result<ArtifactManifest> build_features_manifest(const ManifestRequest& request,
                                                 const ColmapDatabaseFingerprint& database) {
  return build_database_manifest(request, database.image_count(), database.features_fingerprint);
}

Result<ArtifactManifest> build_matching_manifest(const ManifestRequest& request,
                                                 const ColmapDatabaseFingerprint& database) {
  return build_database_manifest(request, database.total_matches, database.matches_fingerprint);
}

Result<ArtifactManifest> build_reconstruction_manifest(const ManifestRequest& request,
                                                       const ColmapDatabaseFingerprint* database) {
  TRY(request.cancel.check());
  const Path folder = authoritative_model(request.paths);
  const auto model = TRY(reconstruction::load_validated_sparse_model(folder));
  if (model.cameras.empty() || model.images.empty()) return artifact_unavailable_error();
  for (const auto& image : model.images) {
    if (!database) break;
    const auto known = database->images_by_name.find(image.name);
    if (known == database->images_by_name.end() || known->second.camera_id != image.camera_id)
      return artifact_unavailable_error();
  }
  return finish(request, model.images.size(), {},
                TRY(fingerprint_artifact_files(
                    request.paths.root, TRY(reconstruction::locate_colmap_model_files(folder)),
                    request.cancel)));
}

Result<ArtifactManifest> build_training_dataset_manifest(const ManifestRequest& request) {
  const Path dataset = dataset_folder(request.paths);
  const LoadedDataset loaded = TRY(load_training_dataset(dataset, request.cancel));
  std::vector<Path> description =
      TRY(reconstruction::locate_colmap_model_files(dataset / "sparse/0"));
  description.push_back(dataset / kDatasetDescription);
  std::vector<Path> pictures;
  for (const auto& image : loaded.model.images) pictures.push_back(dataset / "images" / image.name);

  auto files = TRY(fingerprint_artifact_files(request.paths.root, description, request.cancel));
  std::ranges::move(TRY(fingerprint_pictures(request, pictures, "trainingDataset")),
                    std::back_inserter(files));
  return finish(request, pictures.size(), {}, std::move(files));
}

Result<ArtifactManifest> build_trainer_candidate_manifest(const ManifestRequest& request) {
  const auto file = engines::find_trainer_export(training_folder(request.paths, request.state));
  if (!file) return artifact_unavailable_error();
  const uint64_t splats = TRY(reconstruction::check_brush_output_ply(*file)).splat_count;
  std::string recipe = TRY(trainer_recipe_identity(request.state));
  return finish(request, splats, std::move(recipe),
                {TRY(fingerprint_artifact_file(request.paths.root, *file, request.cancel))});
}

}  // namespace torvane::pipeline
