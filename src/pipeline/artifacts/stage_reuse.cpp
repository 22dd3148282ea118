#include "pipeline/artifacts/stage_reuse.h"

#include "json/json.h"
#include "pipeline/state/discarded_work.h"
#include "platform/files.h"

namespace torvane::pipeline {
namespace {

using Manifests = std::map<std::string, ArtifactManifest>;

const ArtifactManifest* find(const Manifests& manifests, const char* stage) {
  const auto found = manifests.find(stage);
  return found == manifests.end() ? nullptr : &found->second;
}

bool is_frozen(const ArtifactFile& file) {
  const std::string snapshot = fmt::format("work/{}/", kReshootSnapshotFolder);
  return file.relative_path.starts_with(snapshot) ||
         file.relative_path.starts_with("work/colmap/base-");
}

// Earlier versions kept nothing of what an addition has frozen.
bool prepared_manifest_matches(const ArtifactManifest& stored, const ArtifactManifest& fresh) {
  if (std::ranges::any_of(stored.files, is_frozen)) return manifest_matches(stored, fresh);
  ArtifactManifest pictures = fresh;
  pictures.expected_count -= std::erase_if(pictures.files, is_frozen);
  return manifest_matches(stored, pictures);
}

// Goes along the stages, each on the identity of the one before it.
class Proof {
 public:
  Proof(const project::ProjectPaths& paths, PipelineStateFile& state, const std::string& attempt_id,
        const CancelToken& cancel, const platform::FileDigests& digests)
      : paths_(paths), state_(state), attempt_id_(attempt_id), cancel_(cancel), digests_(digests) {}

  Result<> run() {
    const bool proved =
        state_.artifact_manifests.version == 2 &&
        TRY(prove("prepared", source_preparation_identity(state_), prepared_manifest_matches,
                  [](const ManifestRequest& request) { return build_prepared_manifest(request); }));
    if (!proved) discard_preparation(state_);
    // A preparation that was interrupted goes on with the captures that are finished.
    if (!state_.inputs->prepared) {
      forget_stages(state_);
      return finish(PipelineStage::kCreated);
    }
    const bool imported = state_.inputs->imported_reconstruction;
    if (!imported && !TRY(prove_database())) {
      state_.artifact_manifests.entries = std::move(proved_);
      discard_database_work(state_);
      return {};
    }
    TRY(prove_reconstruction(imported ? "prepared" : "matching"));
    TRY(prove_training());
    return finish(resume_stage(imported));
  }

 private:
  using Same = bool (*)(const ArtifactManifest&, const ArtifactManifest&);
  using Build = std::function<Result<ArtifactManifest>(const ManifestRequest&)>;

  Result<std::optional<ArtifactManifest>> build(const std::string& upstream, const Build& build) {
    return normalize_artifact_result(
        build(ManifestRequest{paths_, state_, attempt_id_, upstream, cancel_, digests_}), cancel_);
  }

  // The kept manifest of a stage that is proved goes on being kept.
  Result<bool> prove(const char* stage, const std::string& upstream, Same same,
                     const Build& build_stage) {
    const ArtifactManifest* kept = find(state_.artifact_manifests.entries, stage);
    if (!kept) return false;
    const auto fresh = TRY(build(upstream, build_stage));
    if (!fresh || !same(*kept, *fresh)) return false;
    proved_[stage] = *kept;
    return true;
  }
  Result<bool> prove_on(const char* before, const char* stage, Same same, const Build& build) {
    const ArtifactManifest* upstream = find(proved_, before);
    return upstream ? prove(stage, upstream->artifact_identity, same, build) : Result<bool>(false);
  }

  // False when there is a database that can't be gone on with.
  Result<bool> prove_database() {
    const bool exists = platform::path_exists(database_path(paths_));
    database_ = TRY(normalize_artifact_result(
        reconstruction::fingerprint_colmap_database_stable(database_path(paths_), cancel_),
        cancel_));
    if (!database_) {
      state_.features_complete = state_.matching_complete = false;
      return !exists;
    }
    const bool had_features = state_.features_complete, had_matches = state_.matching_complete;
    if (had_features)
      state_.features_complete =
          TRY(prove_on("prepared", "features", database_manifest_matches, [&](const auto& request) {
            return build_features_manifest(request, *database_);
          }));
    if (had_matches)
      state_.matching_complete =
          TRY(prove_on("features", "matching", database_manifest_matches, [&](const auto& request) {
            return build_matching_manifest(request, *database_);
          }));
    // An extraction that was interrupted begins anew: COLMAP would split the cameras.
    return had_features && state_.features_complete && had_matches == state_.matching_complete;
  }

  Result<> prove_reconstruction(const char* before) {
    if (state_.reconstruction_complete)
      state_.reconstruction_complete =
          TRY(prove_on(before, "reconstruction", manifest_matches, [&](const auto& request) {
            return build_reconstruction_manifest(request, database_ ? &*database_ : nullptr);
          }));
    return {};
  }

  Result<> prove_training() {
    if (!state_.inputs->reference_image && !state_.brush_complete) return {};
    const bool dataset =
        TRY(prove_on("reconstruction", "trainingDataset", manifest_matches,
                     [](const auto& request) { return build_training_dataset_manifest(request); }));
    // A model stays good when only its dataset has gone.
    const ArtifactManifest* kept = find(state_.artifact_manifests.entries, "trainingDataset");
    const ArtifactManifest* reconstruction = find(proved_, "reconstruction");
    const bool same_origin =
        kept && reconstruction && kept->upstream_identity == reconstruction->artifact_identity;
    const bool model =
        state_.brush_complete && same_origin && (dataset || state_.retry_cache_pending.empty()) &&
        TRY(prove("brushCandidate", kept->artifact_identity, manifest_matches,
                  [](const auto& request) { return build_trainer_candidate_manifest(request); }));
    if (!dataset && !model) {
      discard_training(state_);
      return {};
    }
    proved_["trainingDataset"] = *kept;
    state_.brush_complete = model;
    return {};
  }

  PipelineStage resume_stage(bool imported) const {
    if (!imported && !state_.features_complete) return PipelineStage::kExtractingFeatures;
    if (!imported && !state_.matching_complete) return PipelineStage::kMatching;
    return state_.reconstruction_complete ? PipelineStage::kTrainingSplats
                                          : PipelineStage::kReconstructing;
  }

  Result<> finish(PipelineStage stage) {
    state_.stage = stage;
    state_.artifact_manifests.entries = std::move(proved_);
    return cancel_.check();
  }

  const project::ProjectPaths& paths_;
  PipelineStateFile& state_;
  const std::string& attempt_id_;
  const CancelToken& cancel_;
  const platform::FileDigests& digests_;
  std::optional<reconstruction::ColmapDatabaseFingerprint> database_;
  Manifests proved_;
};

}  // namespace

Result<> check_saved_policy_versions(const PipelineStateFile& state) {
  const InputCheckpoint& inputs = *state.inputs;
  const auto version = state.ordinary_image_preparation_version;
  if (version != inputs.ordinary_image_preparation_version)
    return fail("Saved ordinary image preparation policy does not match the input checkpoint");
  for (const PreparedCapture& source : inputs.sources) {
    const auto own = source.ordinary_image_preparation_version;
    const bool ordinary_photos = source.id != kBaseProjectId && !source.video &&
                                 source.projection == VideoProjection::kPerspective;
    if (own && (own != version || !ordinary_photos))
      return fail("Saved source image preparation policy is inconsistent");
  }
  if (state.camera_grouping_policy_version != inputs.camera_grouping_policy_version)
    return fail("Saved camera grouping policy does not match the input checkpoint");
  return {};
}

Result<std::optional<Path>> find_reusable_trainer_candidate(const project::ProjectPaths& paths,
                                                            const PipelineStateFile& state,
                                                            const CancelToken& cancel) {
  TRY(cancel.check());
  const Manifests& kept = state.artifact_manifests.entries;
  const ArtifactManifest* model = find(kept, "brushCandidate");
  const ArtifactManifest* dataset = find(kept, "trainingDataset");
  const bool finished = state.artifact_manifests.version == 2 && state.brush_complete &&
                        state.retry_cache_pending.empty() && !state.database_recovery_pending &&
                        !state.inputs->temporary_png_focal_pending_records &&
                        state.brush_training.dataset_identity && state.validated_output;
  if (!finished || !model || !dataset || !model->semantic_identity ||
      model->upstream_identity != dataset->artifact_identity)
    return std::nullopt;
  const auto fresh = TRY(normalize_artifact_result(
      build_trainer_candidate_manifest(
          {paths, state, model->attempt_id, model->upstream_identity, cancel}),
      cancel));
  if (!fresh || !manifest_matches(*model, *fresh) ||
      fresh->expected_count != state.validated_output->splat_count ||
      fresh->files.at(0).file_size != state.validated_output->file_size)
    return std::nullopt;
  return paths.root / fresh->files.at(0).relative_path;
}

Result<bool> validate_generation_artifacts(const project::ProjectPaths& paths,
                                           PipelineStateFile& state, const std::string& attempt_id,
                                           const CancelToken& cancel,
                                           const platform::FileDigests& digests) {
  TRY(cancel.check());
  const std::string before = TRY(json::compact_text(state));
  TRY(Proof(paths, state, attempt_id, cancel, digests).run());
  return TRY(json::compact_text(state)) != before;
}

}  // namespace torvane::pipeline
