#include "pipeline/bridge/takeover.h"

#include "base/log.h"
#include "json/file.h"
#include "media/working_files.h"
#include "media/working_images.h"
#include "pipeline/bridge/workspace.h"
#include "pipeline/recovery/database_copy.h"
#include "pipeline/run/checkpoint.h"
#include "pipeline/state/discarded_work.h"
#include "pipeline/state/run_documents.h"
#include "reconstruction/colmap/database.h"
#include "reconstruction/colmap/model_writer.h"
#include "reconstruction/colmap/validated_model.h"

namespace torvane::pipeline {
namespace {

Result<> take_over_pictures(const Run& run, const BridgePublication& publication) {
  const project::ProjectPaths from = bridge_workspace(run.paths);
  for (const std::string& name : publication.additions) {
    TRY(run.cancel().check());
    for (const auto folder :
         {&project::ProjectPaths::frames_dir, &project::ProjectPaths::colmap_frames_dir})
      TRY(media::place_file(from.*folder / name, run.paths.*folder / name, run.cancel()));
    const Path mask = media::mask_path(from.masks_dir, name);
    if (platform::path_exists(mask))
      TRY(media::place_file(mask, media::mask_path(run.paths.masks_dir, name), run.cancel()));
  }
  return {};
}

// All is made ready in the workspace, so that a full disk changes nothing. From the first rename on
// the takeover can only be finished: without a model the run can't go on with half of it.
Result<> apply_bridge_publication(const Run& run, const BridgePublication& publication) {
  const Path published = TRY(resolve_bridge_model_path(run.paths, publication));
  TRY(take_over_pictures(run, publication));
  const project::ProjectPaths from = bridge_workspace(run.paths);
  const Path next = from.work_dir / "takeover";
  const Path model = next / "model", database = next / run.database().filename();
  TRY(platform::remove_tree(next));
  TRY(reconstruction::write_colmap_model_binary(
      TRY(reconstruction::load_validated_sparse_model(published)), model));
  TRY_CONTEXT(backup_colmap_database(run.paths.root, from.colmap_dir / database.filename(),
                                     database, run.cancel()),
              "bridge_operation=copy_database_snapshot\npath_role=colmap_database");
  // What belongs to the old database must not be taken for the new one's.
  TRY(reconstruction::take_in_pending_changes(run.database()));

  if (platform::path_exists(run.authoritative_model()))
    TRY(platform::move_replacing(run.authoritative_model(), next / "first-model"));
  TRY(platform::install(database, run.database()));
  TRY(platform::install(model, run.authoritative_model()));
  return platform::remove_tree(next);
}

}  // namespace

void settle_joint_bridge(PipelineStateFile& state, BridgeBackfillStatus status) {
  state.bridge_backfill.status = status;
  auto& telemetry = state.inputs->telemetry;
  if (!telemetry || !telemetry->bridge) return;
  telemetry->bridge->status = *value_of<PlannerBridgeStatus>(name_of(status));
  telemetry->bridge->adopted = status == BridgeBackfillStatus::kCompleted;
}

Result<bool> reconcile_bridge_publication(Run& run) {
  PipelineStateFile& state = run.state;
  const Path file = bridge_publication_file(run.paths);
  if (state.bridge_backfill.status != BridgeBackfillStatus::kRunning ||
      !state.retry_cache_pending.empty() || !platform::path_exists(file))
    return false;
  BridgePublication publication = TRY(json::read_file<BridgePublication>(file));
  TRY(validate_bridge_publication(run.paths, run.inputs(), publication, run.cancel()));
  TRY(apply_bridge_publication(run, publication));

  state.inputs = std::move(publication.checkpoint);
  settle_joint_bridge(state, BridgeBackfillStatus::kCompleted);
  if (state.frames) state.frames->extracted_frames = count_pictures(state.inputs->sources);
  // Whatever was made from the first model.
  forget_trained_model(state);
  state.inputs->reference_image.reset();
  state.gps.reset();
  TRY(save_checkpoint(run));
  return true;
}

Result<> finish_joint_bridge(Run& run) {
  const auto finished = reconcile_bridge_publication(run);
  if (finished) return {};
  // With room on the disk it can still be taken over.
  if (finished.error().is_cancelled() || finished.error().io_kind() == IoKind::kStorageFull)
    return fail(finished.error());
  // Stages that it has already changed will not be proved, and are done again.
  log::warning("pipeline::bridge", "The joined model is given up: {}", finished.error().text());
  settle_joint_bridge(run.state, BridgeBackfillStatus::kFailedRolledBack);
  return save_pipeline_state(run.paths, run.state);
}

}  // namespace torvane::pipeline
