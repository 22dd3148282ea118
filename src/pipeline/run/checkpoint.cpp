#include "pipeline/run/checkpoint.h"

#include "pipeline/state/run_documents.h"

namespace torvane::pipeline {

Result<> save_checkpoint(Run& run) {
  // Not to be cancelled: the next run would do again what took this one hours.
  auto manifests = run.manifests.capture(run.paths, run.state, run.attempt_id, {});
  if (!manifests)
    return fail(manifests.error().with_io_context(
        "artifact_operation=validate_and_capture\npath_role=work_artifacts"));
  run.state.artifact_manifests = {.version = 2, .entries = *std::move(manifests)};
  return save_pipeline_state(run.paths, run.state);
}

}  // namespace torvane::pipeline
