#include "pipeline/recovery/working_database.h"

#include "base/failure_name.h"
#include "json/file.h"
#include "pipeline/artifacts/file_fingerprints.h"
#include "pipeline/recovery/database_copy.h"
#include "pipeline/recovery/private_file.h"
#include "pipeline/recovery/retry_archive.h"
#include "pipeline/reshoot/snapshot/snapshot.h"
#include "pipeline/reshoot/snapshot/source_base.h"
#include "pipeline/state/discarded_work.h"
#include "pipeline/state/gps_manifest.h"
#include "pipeline/state/run_documents.h"
#include "reconstruction/colmap/database_fingerprint.h"

namespace torvane::pipeline {
namespace {

// Why the settled database is not the one that the state tells of; empty when it is.
Result<std::string_view> find_change(const Run& run) {
  const auto& kept = run.state.artifact_manifests.entries;
  const auto settled = TRY(normalize_artifact_result(
      reconstruction::fingerprint_colmap_database_stable(run.database(), run.cancel()),
      run.cancel()));
  if (!settled) return "sqlite_recovery_invalid";
  const auto differs = [&](const char* stage, const std::string& fingerprint) {
    const auto entry = kept.find(stage);
    return entry != kept.end() && entry->second.semantic_identity != fingerprint;
  };
  if (run.state.features_complete && differs("features", settled->features_fingerprint))
    return "sqlite_recovery_features_changed";
  if (run.state.matching_complete && differs("matching", settled->matches_fingerprint))
    return "sqlite_recovery_matching_changed";
  return "";
}

// The manifest on the disk is the one that the state tells of, or there is none.
Result<> check_gps_recovery_manifest(const Run& run) {
  const Path file = gps_manifest_path(run.paths.work_dir);
  if (!run.state.gps || !platform::path_exists(file)) return {};
  if (!check_private_file(run.paths.root, file))
    return fail("GPS recovery manifest is not a regular file");
  if (!TRY(belongs_to(TRY(json::read_file<GpsManifest>(file)), *run.state.gps)))
    return fail("GPS recovery manifest does not match saved input identity");
  return {};
}

// Nothing is given up that could not be made again.
Result<> check_source_snapshot(const Run& run) {
  const auto& inputs = run.state.inputs;
  const bool adds_to_project = inputs && inputs->execution_plan &&
                               inputs->execution_plan->matching == MatchPlan::kReshootCrossSource;
  const auto& reshoot = run.state.reshoot;
  if (!reshoot && !adds_to_project) return {};
  if (!reshoot || !reshoot->snapshot_v3_ready || !reshoot->snapshot_v3_identity)
    return incomplete_history_error();
  TRY(verify_own_snapshot(run.paths.work_dir / kReshootSnapshotFolder,
                          reshoot->snapshot_v3_identity, run.cancel()));
  return {};
}

}  // namespace

Result<DatabaseRecovery> recover_working_database(Run& run, PreparationLog& log) {
  const auto tell = [&](std::string_view outcome, std::string_view reason) {
    log.write(fmt::format(
        "operation=recover_working_database path_role=colmap_database outcome={} reason={}",
        outcome, reason));
  };
  const Path database = run.database();
  const bool exists = platform::path_exists(database);
  // SQLite would take changes of a database that is gone for those of the next one.
  if (!exists)
    for (const Path& sidecar : database_sidecars(database)) TRY(platform::remove_file(sidecar));
  const bool pending = exists && !reconstruction::check_database_sidecars(database);
  if (!pending) {
    tell("not_needed", "no_pending_writes");
    return DatabaseRecovery::kNotNeeded;
  }
  if (run.context.active_processes > 0)
    return fail(named(FailureName::kDatabaseInUse,
                      Error::io(IoKind::kWouldBlock,
                                "COLMAP database recovery cannot run while an engine is active")));
  std::string_view change;
  TRY(log.step(PreparationStep::kRecoverWorkingDatabase, "colmap_database", "", [&]() -> Result<> {
    TRY(check_database_copy_target(run.paths.root, database));
    const auto settled = reconstruction::take_in_pending_changes(database, run.cancel());
    if (!settled && !means_unusable_file(settled.error())) return settled;
    change = settled ? TRY(find_change(run)) : "sqlite_recovery_invalid";
    return {};
  }));
  if (change.empty()) {
    tell("recovered", "verified_cache");
    return DatabaseRecovery::kRecovered;
  }
  tell("cache_rebuild_required", change);
  discard_database_work(run.state);
  run.state.database_recovery_pending = change;
  return DatabaseRecovery::kRebuildRequired;
}

Result<> restore_source_base(const Run& run) {
  if (!run.state.reshoot) return {};
  return restore_reshoot_base(run.paths, run.state.reshoot->snapshot_v3_identity, run.cancel());
}

Result<> apply_pending_database_recovery(Run& run, PreparationLog& log) {
  if (!run.state.database_recovery_pending) return {};
  TRY(check_source_snapshot(run));
  // Where the photos were taken is found out again then: nothing is lost by it.
  if (const auto checked = check_gps_recovery_manifest(run); !checked) {
    log.write(fmt::format("operation=check_gps_manifest outcome=forgotten reason={}",
                          checked.error().detail()));
    run.state.gps.reset();
  }
  // A run that is stopped from here on finds in its state what is left to do.
  TRY(log.step(PreparationStep::kWriteRetryReuseBarrier, "project_state", "",
               [&] { return save_pipeline_state(run.paths, run.state); }));
  TRY(archive_retry_caches(run, log));
  TRY(platform::create_folders(run.paths.colmap_dir));
  TRY(platform::create_folders(run.paths.brush_dir));
  TRY(restore_source_base(run));
  run.state.database_recovery_pending.reset();
  return log.step(PreparationStep::kWriteRetryArchiveProgress, "project_state", "colmap",
                  [&] { return save_pipeline_state(run.paths, run.state); });
}

Result<> prepare_working_database(Run& run, std::string reason) {
  PreparationLog log(run);
  discard_database_work(run.state);
  run.state.database_recovery_pending = std::move(reason);
  return apply_pending_database_recovery(run, log);
}

}  // namespace torvane::pipeline
