#include "pipeline/run/checkpoint.h"

#include "pipeline/state/run_documents.h"

namespace torvane::pipeline {
namespace {

// How far captures are that are added to a finished project, as its record tells it.
void note_added_captures(Run& run) {
  if (!run.state.reshoot) return;
  ReshootState& added = *run.state.reshoot;
  added.supplemental_frames_complete = run.inputs().prepared;
  added.supplemental_features_complete = run.state.features_complete;
  added.incremental_matching_complete = run.state.matching_complete;
  added.incremental_reconstruction_complete = run.state.reconstruction_complete;
  added.reshoot_frame_count = added.registered_reshoot_count = 0;
  for (const PreparedCapture& source : run.inputs().sources) {
    if (source.id == kBaseProjectId) continue;
    added.reshoot_frame_count += source.names.size();
    added.registered_reshoot_count += source.adopted;
  }
  if (added.recipe) added.recipe->expanded_matching = run.inputs().expanded_matching;
  if (!run.project.reshoot) return;
  run.project.reshoot->reshoot_frame_count = added.reshoot_frame_count;
  run.project.reshoot->registered_reshoot_count = added.registered_reshoot_count;
}

}  // namespace

Result<> save_checkpoint(Run& run) {
  note_added_captures(run);
  run.context.report({.message = "正在保存生成检查点"});
  // Not to be cancelled: the next run would do again what took this one hours. But nobody who stops
  // a run waits until all its pictures are read.
  auto manifests =
      run.manifests.capture(run.paths, run.state, run.attempt_id, {}, run.digests, run.cancel());
  if (!manifests)
    return fail(manifests.error().with_io_context(
        "artifact_operation=validate_and_capture\npath_role=work_artifacts"));
  run.state.artifact_manifests = {.version = 2, .entries = *std::move(manifests)};
  return save_pipeline_state(run.paths, run.state);
}

}  // namespace torvane::pipeline
