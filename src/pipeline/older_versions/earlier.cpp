#include "pipeline/older_versions/earlier.h"

#include "pipeline/older_versions/bridge_snapshot.h"
#include "pipeline/older_versions/classic_project.h"
#include "pipeline/older_versions/reshoot.h"
#include "pipeline/recovery/retry_archive.h"
#include "pipeline/recovery/run_folders.h"
#include "pipeline/recovery/working_database.h"

namespace torvane::pipeline {
namespace {

// Takes in what a killed engine has left beside COLMAP's database, and moves away what an earlier
// run has given up.
Result<> settle_files(Run& run, PreparationLog& log) {
  TRY(recover_working_database(run, log));
  TRY(archive_retry_caches(run, log));
  run.state.database_recovery_pending.reset();
  return restore_run_folders(run, log);
}

}  // namespace

Result<bool> continue_earlier_project(Run& run, PreparationLog& log) {
  // Then nobody knows which project the captures were to join.
  if (run.state.reshoot && !run.project.reshoot) return incomplete_history_error();
  run.report(PipelineStage::kCreated, "正在检查可复用结果");
  TRY(undo_unfinished_bridge(run));
  TRY(settle_files(run, log));
  return run.project.reshoot ? continue_earlier_reshoot(run) : continue_classic_project(run, log);
}

}  // namespace torvane::pipeline
