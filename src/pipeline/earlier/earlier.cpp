#include "pipeline/earlier/earlier.h"

#include "pipeline/earlier/bridge_snapshot.h"
#include "pipeline/earlier/classic_project.h"
#include "pipeline/recovery/working_database.h"
#include "pipeline/reshoot/connection_proof.h"

namespace torvane::pipeline {

Result<bool> continue_earlier_project(Run& run, PreparationLog& log) {
  run.report(PipelineStage::kCreated, "正在检查可复用结果");
  TRY(undo_unfinished_bridge(run));
  TRY(clear_discarded_work(run, log));
  TRY(recover_working_database(run, log));
  TRY(clear_discarded_work(run, log));
  if (run.project.reshoot) return incomplete_history_error();
  return continue_classic_project(run, log);
}

}  // namespace torvane::pipeline
