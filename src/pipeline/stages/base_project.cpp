#include "media/working_files.h"
#include "pipeline/reshoot/reshoot_plan.h"
#include "pipeline/reshoot/snapshot/source_base.h"
#include "pipeline/stages/source_snapshot.h"
#include "pipeline/stages/stages.h"
#include "platform/files.h"
#include "project/project_documents.h"
#include "reconstruction/colmap/model_files.h"

namespace torvane::pipeline {
namespace {

Result<> record_snapshot(Run& run, const FrozenBaseProject& source) {
  ReshootState& state = *run.state.reshoot;
  state.snapshot_v3_identity = source.snapshot.content_identity;
  state.snapshot_v3_ready = state.source_snapshot_complete = true;
  state.source_image_count = source.context.names.size();
  state.mask_count =
      std::ranges::count(source.snapshot.assets, SnapshotAssetRole::kMask, &SnapshotAsset::role);
  state.has_alpha = state.mask_count > 0;

  ReshootRecipe& recipe = *state.recipe;
  recipe.init_georeference = source.snapshot.coordinate_frame_id;
  if (const auto& splats = source.snapshot.source_ply) {
    recipe.init_sha256 = splats->sha256;
    run.project.reshoot->source_final_ply = source.folder / splats->relative_path;
  } else {
    recipe.actual.training = TrainingMode::kCold;
  }
  // A plan that is there may have changed since: it says which other ways were tried.
  if (!run.inputs().execution_plan)
    run.inputs().execution_plan = plan_reshoot(
        recipe, source.snapshot,
        TRY(reconstruction::hash_sparse_model_files(source.folder / kSnapshotModel, run.cancel())));
  return {};
}

bool has_earlier_colours(const FrozenBaseCapture& batch) {
  return batch.video && !batch.true_colours;
}

PreparedCapture first_source(const FrozenBaseProject& source, const ReshootState& state) {
  const uint64_t count = source.context.names.size();
  return {.id = std::string(kBaseProjectId),
          .identity = source.snapshot.content_identity,
          .projection = source.snapshot.has_erp ? VideoProjection::kEquirectangular
                                                : VideoProjection::kPerspective,
          .names = source.context.names,
          .frames = media::FrameState{.estimated_frames = count,
                                      .extracted_frames = count,
                                      .mask_count = state.mask_count,
                                      .has_alpha = state.has_alpha,
                                      .initial_extracted_frames = count},
          .panorama_records = source.context.panorama_records,
          .true_colours = std::ranges::none_of(source.context.source_batches, has_earlier_colours)};
}

// Second names of the snapshot's pictures where the run looks for its own. Those that are there are
// to be trusted, or not.
Result<> place_pictures(const Run& run, const FrozenBaseProject& source, bool trusted) {
  for (const SnapshotAsset& asset : source.snapshot.assets) {
    const std::string folder = asset.relative_path.substr(0, asset.relative_path.find('/'));
    if (folder != "frames" && folder != "colmap_frames" && folder != "masks") continue;
    const Path picture = run.paths.work_dir / asset.relative_path;
    if (trusted && platform::is_file(picture)) continue;
    TRY(run.cancel().check());
    TRY(platform::create_folders(picture.parent_path()));
    TRY(media::place_file(source.folder / asset.relative_path, picture, run.cancel()));
  }
  return {};
}

}  // namespace

Result<> take_base_project(Run& run) {
  if (!run.state.reshoot) return {};
  const FrozenBaseProject source = TRY(take_snapshot(run));
  TRY(record_snapshot(run, source));
  const auto restored =
      restore_reshoot_base(run.paths, source.snapshot.content_identity, run.cancel());
  if (!restored) return damaged_copy_error(restored.error());
  std::vector<PreparedCapture>& sources = run.inputs().sources;
  const bool known = find_base_project(sources) != nullptr;
  TRY(place_pictures(run, source, known));
  if (!known) {
    sources.insert(sources.begin(), first_source(source, *run.state.reshoot));
    TRY(project::save_project_metadata(run.paths, run.project));
  }
  run.context.report({.source = ""});
  run.report(PipelineStage::kExtractingFrames, "正在准备补拍画面");
  return {};
}

}  // namespace torvane::pipeline
