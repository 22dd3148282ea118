#include "pipeline/dispatch.h"

#include "pipeline/generation.h"
#include "pipeline/stages/publication.h"
#include "pipeline/state/run_documents.h"
#include "project/project_documents.h"

namespace torvane::pipeline {
namespace {

using Clock = std::chrono::steady_clock;

uint64_t milliseconds_since(Clock::time_point start) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
}

Result<> mark_running(Run& run) {
  run.project.status = ProjectSummaryStatus::kRunning;
  run.project.started_at = now();
  run.project.completed_at.reset();
  run.project.failure_message.reset();
  return project::save_project_metadata(run.paths, run.project);
}

// The run's own error stays the result; what could not be recorded is only told with it.
Error record_failure(Run& run, uint64_t duration_ms, Error error) {
  const bool cancelled = error.is_cancelled();
  run.project.status = cancelled ? ProjectSummaryStatus::kCancelled : ProjectSummaryStatus::kFailed;
  run.project.completed_at = now();
  run.project.duration_ms = duration_ms;
  run.project.failure_message = error.text();
  if (const auto saved = project::save_project_metadata(run.paths, run.project); !saved)
    error = attach_terminal_failure(error, TerminalWrite::kMetadata, saved.error());
  // What the stages have changed since the last checkpoint is not finished work.
  auto state = load_pipeline_state(run.paths);
  if (!state) return attach_terminal_failure(error, TerminalWrite::kState, state.error());
  state->stage = cancelled ? PipelineStage::kCancelled : PipelineStage::kFailed;
  if (const auto saved = save_pipeline_state(run.paths, *state); !saved)
    error = attach_terminal_failure(error, TerminalWrite::kState, saved.error());
  return error;
}

}  // namespace

Result<PipelineResult> dispatch_generation_run(const RunRequest& request,
                                               process::RunContext& context) {
  const auto start = Clock::now();
  project::ProjectMetadata project =
      TRY(project::read_verified_metadata(request.paths.root, request.paths.id));
  PipelineStateFile state = TRY(load_pipeline_state(request.paths));
  Run run{.context = context,
          .engines = request.engines,
          .paths = request.paths,
          .project = std::move(project),
          .state = std::move(state)};
  if (TRY(recover_publication(run))) return *run.result;

  const uint64_t earlier_ms = run.project.duration_ms.value_or(0);
  TRY(mark_running(run));
  const auto done = run_generation(run);
  if (!done) return fail(record_failure(run, earlier_ms + milliseconds_since(start), done.error()));
  return *run.result;
}

}  // namespace torvane::pipeline
