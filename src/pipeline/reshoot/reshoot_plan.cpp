#include "pipeline/reshoot/reshoot_plan.h"

#include "pipeline/reshoot/snapshot/snapshot.h"

namespace torvane::pipeline {
namespace {

Path in_project(std::string_view snapshot_path) {
  return Path("work") / kReshootSnapshotFolder / snapshot_path;
}

}  // namespace

ExecutionPlan plan_reshoot(const ReshootRecipe& recipe, const ReshootSnapshotV3& snapshot,
                           std::string model_sha256) {
  SnapshotModel model{.relative_path = in_project(kSnapshotModel),
                      .sha256 = std::move(model_sha256),
                      .coordinate_frame_id = snapshot.coordinate_frame_id,
                      .has_erp = snapshot.has_erp};
  for (const SnapshotRegisteredImage& image : snapshot.registered_images)
    model.fixed_images.push_back(image.id);
  for (const SnapshotCamera& camera : snapshot.cameras) model.fixed_cameras.push_back(camera.id);

  ExecutionPlan plan{
      .source_has_erp = snapshot.has_erp,
      .source_model = model,
      .matching = MatchPlan::kReshootCrossSource,
      .bridge = {.enabled = true, .new_video_sources_only = true, .max_joint_rounds = 1},
      .success = {.require_any_new_source = true, .allow_partial_new_sources = true},
      .fallback = {.allow_algorithm_fallback = recipe.options.allow_fallback}};
  if (recipe.actual.reconstruction == ReconstructionMode::kIncremental)
    plan.reconstruction.value = IncrementalReconstruction{std::move(model)};
  if (recipe.actual.training == TrainingMode::kWarm && snapshot.source_ply)
    plan.training_seed.value =
        GaussianSnapshotSeed{.relative_path = in_project(snapshot.source_ply->relative_path),
                             .sha256 = snapshot.source_ply->sha256,
                             .coordinate_frame_id = snapshot.coordinate_frame_id};
  return plan;
}

}  // namespace torvane::pipeline
