#include "pipeline/stages/stages.h"
#include "platform/files.h"
#include "project/project_documents.h"

namespace torvane::pipeline {

Result<> publish(Run& run) {
  project::ProjectOutput& output = *run.state.validated_output;
  const Path final_ply = run.paths.root / run.project.model;
  const Path partial = run.paths.root / ".final.ply.tmp";
  TRY(platform::remove_file(partial));
  TRY(platform::copy_new(output.final_ply, partial, run.cancel()));
  TRY(TRY(platform::File::open(partial)).sync());
  TRY(platform::move_replacing(partial, final_ply));
  output.final_ply = final_ply;

  run.project.status = ProjectSummaryStatus::kCompleted;
  run.project.completed_at = now();
  run.project.output = output;
  run.result = PipelineResult{.project_id = run.paths.id.text(),
                              .project_path = run.paths.root,
                              .final_ply = output.final_ply,
                              .file_size = output.file_size,
                              .splat_count = output.splat_count,
                              .completed_at = *run.project.completed_at,
                              .logs_directory = run.paths.logs_dir};
  return project::save_project_metadata(run.paths, run.project);
}

}  // namespace torvane::pipeline
