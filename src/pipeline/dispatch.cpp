#include "pipeline/dispatch.h"

#include "pipeline/artifacts/stage_reuse.h"
#include "pipeline/bridge/takeover.h"
#include "pipeline/generation.h"
#include "pipeline/older_versions/earlier.h"
#include "pipeline/recovery/prepared_photos.h"
#include "pipeline/recovery/retry_archive.h"
#include "pipeline/recovery/run_folders.h"
#include "pipeline/recovery/touched_pictures.h"
#include "pipeline/recovery/working_database.h"
#include "pipeline/stages/publication.h"
#include "pipeline/stages/stages.h"
#include "pipeline/state/run_documents.h"
#include "platform/never_anew.h"
#include "platform/random.h"
#include "project/project_documents.h"

namespace torvane::pipeline {
namespace {

Result<> mark_running(Run& run) {
  run.project.status = ProjectSummaryStatus::kRunning;
  run.project.completed_at.reset();
  run.project.failure_message.reset();
  run.project.failure_facts.reset();
  return project::save_project_metadata(run.paths, run.project);
}

// The run's own error stays the result; what could not be recorded is only told with it.
Error record_failure(Run& run, uint64_t duration_ms, Error error) {
  const bool cancelled = error.is_cancelled();
  run.project.status = cancelled ? ProjectSummaryStatus::kCancelled : ProjectSummaryStatus::kFailed;
  run.project.completed_at = now();
  run.project.duration_ms = duration_ms;
  run.project.failure_message = error.text();
  run.project.failure_facts = error.facts();
  if (const auto saved = project::save_project_metadata(run.paths, run.project); !saved)
    error = attach_terminal_failure(error, TerminalStep::kWriteMetadata, saved.error());
  // What the stages have changed since the last checkpoint is not finished work.
  auto state = load_pipeline_state(run.paths);
  if (!state) return attach_terminal_failure(error, TerminalStep::kReadState, state.error());
  state->stage = cancelled ? PipelineStage::kCancelled : PipelineStage::kFailed;
  if (const auto saved = save_pipeline_state(run.paths, *state); !saved)
    error = attach_terminal_failure(error, TerminalStep::kWriteState, saved.error());
  return error;
}

// A model that is whole and was never published. It may belong to another tier than the project has
// now: then nobody can say which one is meant.
Result<bool> publish_finished_training(Run& run) {
  const auto candidate = TRY(find_reusable_trainer_candidate(run.paths, run.state, run.cancel()));
  if (!candidate) return false;
  if (run.project.quality != run.state.preset) return fail("项目档位与检查点不一致，无法安全继续");
  run.candidate = *candidate;
  TRY(publish(run));
  return true;
}

// Moves away what an earlier run has given up.
Result<> clear_discarded_work(Run& run, PreparationLog& log) {
  TRY(apply_pending_database_recovery(run, log));
  return archive_retry_caches(run, log);
}

// Documents that a killed run was writing. They are this run's alone to write.
void remove_unfinished_documents(const Run& run) {
  for (const Path& folder : {run.paths.root, run.paths.work_dir}) {
    const auto names = platform::list_folder(folder);
    if (!names) continue;
    for (const std::string& name : *names)
      if ((name.starts_with(".state.json.") || name.starts_with(".publish-transaction.json.")) &&
          name.ends_with(".tmp"))
        (void)platform::remove_file(folder / name);
  }
}

// True when an earlier run had begun to publish, and this one has its result by that.
Result<bool> finish_publication(Run& run, PreparationLog& log) {
  TRY(restore_run_folders(run, log));
  remove_unfinished_documents(run);
  if (TRY(recover_publication(run))) return true;
  run.project.started_at = now();  // the time since an earlier run is nobody's work
  return false;
}

// What else earlier runs have left half done. True when that gives this run its result.
Result<bool> finish_earlier_work(Run& run, PreparationLog& log) {
  TRY(check_saved_policy_versions(run.state));
  if (TRY(publish_finished_training(run))) return true;
  run.report(PipelineStage::kCreated, "正在检查可复用结果");
  TRY(clear_discarded_work(run, log));
  TRY(finish_joint_bridge(run));
  TRY(recover_working_database(run, log));
  TRY(read_touched_pictures(run));
  TRY(restore_photos(run));
  if (TRY(validate_generation_artifacts(run.paths, run.state, run.attempt_id, run.cancel(),
                                        run.digests)))
    TRY(save_pipeline_state(run.paths, run.state));
  TRY(clear_discarded_work(run, log));
  return false;
}

}  // namespace

Result<PipelineResult> dispatch_generation_run(const RunRequest& request,
                                               process::RunContext& context) {
  const auto start = std::chrono::steady_clock::now();
  const platform::NeverAnew whole_run(request.paths.root);
  PreparationLog log(request.paths, context.events);
  ProjectDocuments documents = TRY(read_project_documents(request.paths, log));
  Run run{.context = context,
          .engines = request.engines,
          .paths = request.paths,
          .project = std::move(documents.project),
          .state = std::move(documents.state),
          .attempt_id = request.run_id.value_or(platform::random_uuid()).text(),
          .configuration_inferred = request.configuration_inferred,
          .can_be_continued = request.can_be_continued};
  if (TRY(finish_publication(run, log))) return *run.result;
  const uint64_t earlier_ms = run.project.duration_ms.value_or(0);
  const auto failed = [&](const Error& error) {
    return fail(record_failure(run, earlier_ms + milliseconds_since(start), error));
  };
  if (!run.state.inputs) {
    TRY(mark_running(run));
    const auto done = continue_earlier_project(run, log);
    if (!done) return failed(done.error());
    if (*done) return *run.result;
  }
  if (TRY(finish_earlier_work(run, log))) return *run.result;

  TRY(mark_running(run));
  if (const auto done = run_generation(run); !done) return failed(done.error());
  return *run.result;
}

}  // namespace torvane::pipeline
