#include "pipeline/project_list/project_summary.h"

#include "pipeline/state/run_documents.h"
#include "platform/files.h"
#include "project/folders.h"
#include "project/project_model.h"

namespace torvane::pipeline {

using project::ProjectMetadata;

JSON_RECORD(ProjectSummary, required("id", &ProjectSummary::id),
            nullable("workspaceTaskId", &ProjectSummary::workspace_task_id),
            required("taskKind", &ProjectSummary::task_kind),
            required("name", &ProjectSummary::name), required("status", &ProjectSummary::status),
            required("projectPath", &ProjectSummary::project_path),
            nullable("finalPly", &ProjectSummary::final_ply),
            nullable("fileSize", &ProjectSummary::file_size),
            nullable("splatCount", &ProjectSummary::splat_count),
            required("createdAt", &ProjectSummary::created_at),
            nullable("completedAt", &ProjectSummary::completed_at),
            nullable("durationMs", &ProjectSummary::duration_ms),
            nullable("quality", &ProjectSummary::quality),
            required("sourceName", &ProjectSummary::source_name),
            nullable("modelFormat", &ProjectSummary::model_format),
            nullable("sourceAvailable", &ProjectSummary::source_available),
            nullable("reshootEligible", &ProjectSummary::reshoot_eligible),
            nullable("reshootReason", &ProjectSummary::reshoot_reason),
            nullable("registeredRatio", &ProjectSummary::registered_ratio),
            nullable("points3d", &ProjectSummary::points3d),
            nullable("failureMessage", &ProjectSummary::failure_message),
            optional("failureFacts", &ProjectSummary::failure_facts));

namespace {

// Its folder still has the marker, or it doesn't belong to its task yet.
bool is_being_created(const ProjectMetadata& metadata, const Path& folder) {
  if (metadata.status != ProjectSummaryStatus::kRunning || metadata.imported) return false;
  for (const Uuid& marker : {metadata.id, metadata.workspace_task_id.value_or(metadata.id)})
    if (platform::path_exists(project::creation_marker(folder, marker))) return true;
  const auto state = load_pipeline_state(project::build_project_paths(metadata.id, folder));
  return state && state->creation && !state->creation->ready;
}

void describe_import(const ProjectMetadata& metadata, ProjectSummary& summary) {
  const project::ImportedProjectProvenance& imported = *metadata.imported;
  summary.task_kind = ProjectTaskKind::kImport;
  summary.quality.reset();
  summary.model_format = imported.source_format;
  if (project::is_used_in_place(metadata))
    summary.source_available = project::external_source_is_unchanged(imported);
  if (imported.colmap) {
    summary.reshoot_eligible = imported.colmap->reshoot_eligible;
    summary.reshoot_reason = imported.colmap->reshoot_reason;
  } else {
    summary.reshoot_eligible = false;
    summary.reshoot_reason = "外部项目没有可复用的 COLMAP 数据";
    summary.registered_ratio.reset();
    summary.points3d.reset();
  }
}

}  // namespace

Result<ProjectSummary> build_project_summary(const ProjectMetadata& metadata, const Path& folder) {
  if (is_being_created(metadata, folder)) return fail("Project creation is not ready");

  ProjectSummary summary = {.id = metadata.id,
                            .workspace_task_id = metadata.workspace_task_id,
                            .name = metadata.name,
                            .status = metadata.status,
                            .project_path = folder,
                            .created_at = metadata.created_at,
                            .completed_at = metadata.completed_at,
                            .duration_ms = metadata.duration_ms,
                            .quality = metadata.quality,
                            .source_name = metadata.name,
                            .failure_message = metadata.failure_message,
                            .failure_facts = metadata.failure_facts};
  if (metadata.reshoot) summary.task_kind = ProjectTaskKind::kReshoot;
  if (metadata.source_path) {
    summary.source_name = shown(tidy(*metadata.source_path).filename());
    summary.source_available = platform::file_status(*metadata.source_path).has_value();
  }
  if (const Path model = project::project_final_ply_path(folder, metadata);
      platform::is_file(model)) {
    summary.final_ply = model;
    summary.model_format = GaussianFileFormat::kPly;
  }
  if (const auto& output = metadata.output) {
    summary.file_size = output->file_size;
    summary.splat_count = output->splat_count;
    summary.registered_ratio = output->registered_ratio;
    summary.points3d = output->points3d;
  }
  if (metadata.imported) {
    describe_import(metadata, summary);
  } else if (metadata.status == ProjectSummaryStatus::kCompleted &&
             !project::model_agrees_with_record(folder, metadata)) {
    summary.status = ProjectSummaryStatus::kInterrupted;
    const Error lost = project::lost_model_error(project::project_final_ply_path(folder, metadata));
    summary.failure_message = lost.detail();
    summary.failure_facts = lost.facts();
  }
  return summary;
}

Result<SummarizedProject> load_project_summary(const Uuid& id) {
  auto project = TRY(project::load_indexed_project(id));
  auto summary = TRY(build_project_summary(project.metadata, project.folder));
  return SummarizedProject{std::move(project), std::move(summary)};
}

}  // namespace torvane::pipeline
