// The manifest of what each stage has made. Each rests on the one of the stage before it, so that a
// change anywhere makes all later ones differ.
#pragma once

#include "base/cancel_token.h"
#include "pipeline/artifacts/file_fingerprints.h"
#include "pipeline/state/work_paths.h"
#include "reconstruction/colmap/database_fingerprint.h"

namespace torvane::pipeline {

// Whose files and by which run.
struct ManifestRequest {
  const project::ProjectPaths& paths;
  const PipelineStateFile& state;
  std::string attempt_id;
  std::string upstream_identity;
  const CancelToken& cancel;
  platform::FileDigests digests = {};
  std::optional<CancelToken> reading = {};  // of pictures, of which there are thousands
};

// What the pictures were made from and by which rules: the first manifest rests on it.
std::string source_preparation_identity(const PipelineStateFile& state);
// With what a model is trained.
Result<std::string> trainer_recipe_identity(const PipelineStateFile& state);

Result<ArtifactManifest> build_prepared_manifest(const ManifestRequest& request);
Result<ArtifactManifest> build_features_manifest(
    const ManifestRequest& request, const reconstruction::ColmapDatabaseFingerprint& database);
Result<ArtifactManifest> build_matching_manifest(
    const ManifestRequest& request, const reconstruction::ColmapDatabaseFingerprint& database);
// The model's images must be those of the database, where there is one.
Result<ArtifactManifest> build_reconstruction_manifest(
    const ManifestRequest& request, const reconstruction::ColmapDatabaseFingerprint* database);
// Of the trainer's folder, once it is proved to be whole.
Result<ArtifactManifest> build_training_dataset_manifest(const ManifestRequest& request);
Result<ArtifactManifest> build_trainer_candidate_manifest(const ManifestRequest& request);

}  // namespace torvane::pipeline
