#include "pipeline/publication/publication_record.h"

#include "base/text.h"
#include "pipeline/publication/publication_check.h"
#include "pipeline/state/capture_messages.h"
#include "pipeline/state/run_documents.h"
#include "pipeline/state/work_paths.h"
#include "project/project_documents.h"

namespace torvane::pipeline {
namespace {

// Of a run that isn't counted yet, until it began to publish: when it was killed there, it may be
// days until the next one finishes that.
uint64_t run_duration_ms(const project::ProjectMetadata& project, Time end) {
  if (project.status != ProjectSummaryStatus::kRunning) return 0;
  const auto span = end - project.started_at.value_or(end);
  return std::max<int64_t>(std::chrono::floor<std::chrono::milliseconds>(span).count(), 0);
}

// What the user should know of the model, a line for each thing.
std::optional<std::string> warning_of(const project::ProjectPaths& paths,
                                      const PipelineStateFile& state,
                                      const project::ProjectOutput& output) {
  const InputCheckpoint none;
  const InputCheckpoint& inputs = state.inputs ? *state.inputs : none;
  const auto joined = registration_of_joined(
      inputs, {.input_images = output.input_images, .registered_images = output.registered_images});
  std::vector<std::string> lines;
  for (const auto& line :
       {partial_capture_warning(inputs), damaged_photos_warning(inputs),
        incomplete_videos_warning(inputs), other_formats_warning(inputs),
        mirrored_photos_warning(inputs, paths.frames_dir, authoritative_model(paths)),
        low_registration_warning(joined),
        failed_bridge_warning(inputs, state.bridge_backfill, joined),
        one_place_warning(database_path(paths))})
    if (line) lines.push_back(*line);
  const auto most_splats = [](const auto& settings) {
    return settings ? settings->preset.max_splats.value_or(UINT32_MAX) : UINT32_MAX;
  };
  const auto& training = state.brush_training;
  if (training.splats_in_memory ||
      most_splats(training.resolved) < most_splats(training.initial_resolved))
    lines.emplace_back("内存不足，模型没有达到所选质量应有的细节。");
  if (lines.empty()) return std::nullopt;
  return join(lines, "\n");
}

}  // namespace

Result<PipelineResult> record_publication(const project::ProjectPaths& paths,
                                          PipelineStateFile& state,
                                          project::ProjectMetadata& project,
                                          const PublicationTransaction& transaction) {
  project::ProjectOutput output = transaction.output;
  output.final_ply = transaction.destination(paths.root);  // the folder may have been moved since
  const Time end = transaction.committed_at.value_or(now());
  // What the user has deleted and cropped belongs to the model that was there before. A finished
  // project gets the same one again: its file was lost, or the program killed while it recorded it.
  if (project.status != ProjectSummaryStatus::kCompleted) project.editing = {};
  state.brush_complete = true;
  state.stage = PipelineStage::kCompleted;
  state.validated_output = output;
  project.duration_ms =
      project.duration_ms.value_or(0) + run_duration_ms(project, transaction.started_at);
  project.status = ProjectSummaryStatus::kCompleted;
  project.completed_at = end;
  project.failure_message.reset();
  project.failure_facts.reset();
  project.output = output;
  TRY(save_pipeline_state(paths, state));
  TRY(project::save_project_metadata(paths, project));
  TRY(reconcile_project_views(paths.root, transaction.transaction_id));
  return published_result(paths, state, project);
}

PipelineResult published_result(const project::ProjectPaths& paths, const PipelineStateFile& state,
                                const project::ProjectMetadata& project) {
  const project::ProjectOutput output = project.output.value_or(project::ProjectOutput());
  return PipelineResult{.project_id = paths.id.text(),
                        .project_path = paths.root,
                        .final_ply = output.final_ply,
                        .file_size = output.file_size,
                        .splat_count = output.splat_count,
                        .input_images = output.input_images,
                        .registered_images = output.registered_images,
                        .registered_ratio = output.registered_ratio,
                        .points3d = output.points3d,
                        .duration_ms = project.duration_ms.value_or(0),
                        .completed_at = project.completed_at.value_or(project.created_at),
                        .warning = warning_of(paths, state, output),
                        .logs_directory = paths.logs_dir};
}

}  // namespace torvane::pipeline
