#include "pipeline/artifacts/manifest_capture.h"

#include "pipeline/reshoot/snapshot/source_base.h"
#include "platform/files.h"
#include "reconstruction/colmap/validation_error.h"

namespace torvane::pipeline {

using reconstruction::artifact_unavailable_error;

namespace {

// For whoever looks into a failure: which file of a stage could not be looked at.
Error about(const Error& failure, const Path& path) {
  const std::string name = path.filename();
  const char* role = platform::is_folder(path)                              ? "artifact_directory"
                     : name == "database.db"                                ? "colmap_database"
                     : name.ends_with("-wal") || name.ends_with("-journal") ? "database_sidecar"
                                                                            : "artifact_file";
  return failure.with_io_context(
      fmt::format("artifact_validation_operation=read_change_identity\npath_role={}", role));
}

// A trained model stays good when its dataset has gone: what is known of it stays, too.
Result<ArtifactManifest> remember_dataset(const ManifestRequest& request, const Error& failure) {
  const auto& kept = request.state.artifact_manifests.entries;
  const auto dataset = kept.find("trainingDataset");
  if (!request.state.brush_complete || dataset == kept.end() || !means_unusable_file(failure))
    return fail(failure);
  const ArtifactManifest& known = dataset->second;
  return build_artifact_manifest(known.attempt_id, request.upstream_identity, known.expected_count,
                                 known.semantic_identity, known.files);
}

}  // namespace

Result<ManifestCapture::Files> ManifestCapture::list(std::vector<Path> paths,
                                                     const CancelToken& cancel) {
  Files files;
  while (!paths.empty()) {
    TRY(cancel.check());
    const Path path = std::move(paths.back());
    paths.pop_back();
    const auto status = platform::link_status(path);
    if (!status && status.error().is_not_found()) continue;
    if (!status) return fail(about(status.error(), path));
    files.emplace_back(path, *status);
    if (status->kind == platform::FileKind::kLink) return fail(Error::unsupported_path(path));
    if (!status->is_folder()) continue;
    const auto names = platform::list_folder(path);
    if (!names) return fail(about(names.error(), path));
    for (const std::string& name : *names) paths.push_back(path / name);
  }
  std::ranges::sort(files, {}, &Files::value_type::first);
  return files;
}

Result<ArtifactManifest> ManifestCapture::take(
    const char* stage, const std::vector<Path>& paths, const ManifestRequest& request,
    const std::function<Result<ArtifactManifest>()>& build) {
  const auto same = [](const Files& a, const Files& b, auto is_same_file) {
    return std::ranges::equal(a, b, [&](const auto& now, const auto& then) {
      return now.first == then.first && std::invoke(is_same_file, now.second, then.second);
    });
  };
  const Files before = TRY(list(paths, request.cancel));
  const auto known = taken_.find(stage);
  if (known != taken_.end() &&
      known->second.manifest.upstream_identity == request.upstream_identity &&
      same(before, known->second.files, &platform::FileStatus::is_untouched_since))
    return known->second.manifest;
  ArtifactManifest manifest = TRY(build());
  // Pictures are second names of the user's photos: they may get or lose other names meanwhile.
  if (!same(TRY(list(paths, request.cancel)), before, &platform::FileStatus::is_unchanged_since))
    return artifact_unavailable_error();
  taken_[stage] = {before, manifest};
  return manifest;
}

Result<std::map<std::string, ArtifactManifest>> ManifestCapture::capture(
    const project::ProjectPaths& paths, const PipelineStateFile& state,
    const std::string& attempt_id, const CancelToken& cancel, const platform::FileDigests& digests,
    const std::optional<CancelToken>& reading) {
  TRY(cancel.check());
  if (!state.retry_cache_pending.empty()) return artifact_unavailable_error();
  std::map<std::string, ArtifactManifest> manifests;
  ManifestRequest request{paths, state, attempt_id, {}, cancel, digests, reading};
  // The next manifest rests on this one.
  const auto keep = [&](const char* stage, ArtifactManifest manifest) {
    request.upstream_identity = manifest.artifact_identity;
    manifests[stage] = std::move(manifest);
  };

  const InputCheckpoint& inputs = *state.inputs;
  if (inputs.sources.empty()) return manifests;
  request.upstream_identity = source_preparation_identity(state);
  std::vector<Path> preparation = {paths.frames_dir, paths.colmap_frames_dir, paths.masks_dir};
  if (state.reshoot)
    preparation.insert(preparation.end(), {paths.work_dir / kReshootSnapshotFolder,
                                           base_model(paths), base_database(paths)});
  auto prepared =
      take("prepared", preparation, request, [&] { return build_prepared_manifest(request); });
  // Captures that can't be proved yet are prepared again by the next run.
  if (!inputs.prepared && !prepared) return manifests;
  keep("prepared", TRY(std::move(prepared)));
  if (!inputs.prepared) return manifests;
  std::optional<reconstruction::ColmapDatabaseFingerprint> database;
  if (state.features_complete && !inputs.imported_reconstruction) {
    // Matches that were there before captures were added count when the new ones are there, too.
    using enum reconstruction::DatabasePart;
    database = TRY(reconstruction::fingerprint_colmap_database_stable(
        database_path(paths), cancel, state.matching_complete ? kMatches : kFeatures));
    keep("features", TRY(take("features", {database_path(paths)}, request,
                              [&] { return build_features_manifest(request, *database); })));
    if (state.matching_complete)
      keep("matching", TRY(take("matching", {database_path(paths)}, request,
                                [&] { return build_matching_manifest(request, *database); })));
  }
  if (!state.reconstruction_complete) return manifests;
  if (!manifests.contains("matching") && !inputs.imported_reconstruction)
    return artifact_unavailable_error();
  keep("reconstruction", TRY(take("reconstruction", {authoritative_model(paths)}, request, [&] {
         return build_reconstruction_manifest(request, database ? &*database : nullptr);
       })));
  if (!inputs.reference_image && !state.brush_complete) return manifests;
  const auto dataset = take("trainingDataset", {dataset_folder(paths)}, request,
                            [&] { return build_training_dataset_manifest(request); });
  keep("trainingDataset", dataset ? *dataset : TRY(remember_dataset(request, dataset.error())));
  if (state.brush_complete)
    keep("brushCandidate", TRY(take("brushCandidate", {training_folder(paths, state)}, request,
                                    [&] { return build_trainer_candidate_manifest(request); })));
  return manifests;
}

}  // namespace torvane::pipeline
