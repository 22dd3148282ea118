#include "pipeline/run/checkpoint.h"

#include "pipeline/state/run_documents.h"

namespace torvane::pipeline {

Result<> save_checkpoint(Run& run) { return save_pipeline_state(run.paths, run.state); }

}  // namespace torvane::pipeline
