#include "commands/projects/detail.h"

#include <cmath>

#include "activity/latest_events.h"
#include "activity/redaction.h"
#include "json/record.h"
#include "pipeline/estimates/time_left.h"
#include "pipeline/estimates/unfinished_run_estimate.h"
#include "pipeline/state/run_documents.h"
#include "platform/files.h"
#include "tasks/records/task_order.h"

namespace torvane::commands {

JSON_RECORD(ImportedProjectStatus,
            required("sourceModelPath", &ImportedProjectStatus::source_model_path),
            required("format", &ImportedProjectStatus::format),
            required("sourceAvailable", &ImportedProjectStatus::source_available),
            nullable("colmapRoot", &ImportedProjectStatus::colmap_root),
            nullable("sparseModelPath", &ImportedProjectStatus::sparse_model_path),
            required("databaseAvailable", &ImportedProjectStatus::database_available),
            required("imagesAvailable", &ImportedProjectStatus::images_available),
            required("reshootEligible", &ImportedProjectStatus::reshoot_eligible),
            nullable("reshootReason", &ImportedProjectStatus::reshoot_reason));

JSON_RECORD(ProjectTaskDetail, nullable("inputs", &ProjectTaskDetail::inputs),
            nullable("generationPolicy", &ProjectTaskDetail::generation_policy),
            required("automaticallyRetried", &ProjectTaskDetail::automatically_retried),
            nullable("reshootRecipe", &ProjectTaskDetail::reshoot_recipe),
            required("project", &ProjectTaskDetail::project),
            nullable("inputType", &ProjectTaskDetail::input_type),
            nullable("videoProjection", &ProjectTaskDetail::video_projection),
            nullable("inputProjection", &ProjectTaskDetail::input_projection),
            required("sourcePath", &ProjectTaskDetail::source_path),
            required("projectsRoot", &ProjectTaskDetail::projects_root),
            nullable("plannerEnabled", &ProjectTaskDetail::planner_enabled),
            nullable("estimatedFrames", &ProjectTaskDetail::estimated_frames),
            nullable("stage", &ProjectTaskDetail::stage),
            nullable("progress", &ProjectTaskDetail::progress),
            nullable("inputImages", &ProjectTaskDetail::input_images),
            nullable("registeredImages", &ProjectTaskDetail::registered_images),
            nullable("video", &ProjectTaskDetail::video),
            nullable("imageSequence", &ProjectTaskDetail::image_sequence),
            nullable("sourceProjectId", &ProjectTaskDetail::base_project_id),
            required("logs", &ProjectTaskDetail::logs),
            optional("activityEvents", &ProjectTaskDetail::activity_events),
            optional("activityJournalPersisted", &ProjectTaskDetail::activity_journal_persisted),
            optional("logsUnavailable", &ProjectTaskDetail::logs_unavailable),
            nullable("imported", &ProjectTaskDetail::imported));

namespace {

using pipeline::PipelineStateFile;
using project::ProjectMetadata;

ImportedProjectStatus imported_status(const project::ImportedProjectProvenance& imported,
                                      const pipeline::ProjectSummary& summary) {
  ImportedProjectStatus status = {
      .source_model_path = imported.source_model_path,
      .format = imported.source_format,
      .source_available = summary.source_available.value_or(false),
      .reshoot_eligible = summary.reshoot_eligible.value_or(false),
      .reshoot_reason = summary.reshoot_reason,
  };
  if (const auto& colmap = imported.colmap) {
    status.colmap_root = colmap->root_path;
    status.sparse_model_path = colmap->sparse_model_path;
    status.database_available = colmap->database_path && platform::is_file(*colmap->database_path);
    status.images_available = colmap->images_path && platform::is_folder(*colmap->images_path);
  }
  return status;
}

std::pair<PipelineStage, double> progress_of(ProjectSummaryStatus status,
                                             const PipelineStateFile& state) {
  if (status == ProjectSummaryStatus::kCompleted) return {PipelineStage::kCompleted, 100};
  const PipelineStage next = pipeline::next_stage(state);
  return {next, std::round(100 * pipeline::share_before(next))};
}

bool was_retried(const PipelineStateFile& state) {
  if (!state.generation_policy) return false;
  if (state.brush_training.oom_retry_started) return true;
  if (!state.reshoot || !state.reshoot->recipe) return false;
  const pipeline::ReshootRecipe& recipe = *state.reshoot->recipe;
  return recipe.reconstruction_fallbacks > 0 || recipe.training_fallbacks > 0;
}

std::optional<VideoProjection> projection_of_video(const PipelineStateFile& state) {
  if (state.panorama) return VideoProjection::kEquirectangular;
  if (state.video_projection != VideoProjection::kAuto) return state.video_projection;
  if (state.video) return VideoProjection::kPerspective;
  return std::nullopt;
}

void add_state(const PipelineStateFile& state, ProjectInputType type, ProjectTaskDetail& detail) {
  detail.inputs = state.inputs;
  detail.generation_policy = state.generation_policy;
  detail.automatically_retried = was_retried(state);
  if (state.reshoot) detail.reshoot_recipe = state.reshoot->recipe;
  if (type == ProjectInputType::kVideo) {
    detail.video_projection = detail.input_projection = projection_of_video(state);
  } else {
    detail.input_projection =
        state.panorama ? VideoProjection::kEquirectangular : VideoProjection::kPerspective;
  }
  detail.planner_enabled = state.planner_enabled;
  if (state.frames) detail.estimated_frames = state.frames->estimated_frames;
  std::tie(detail.stage, detail.progress) = progress_of(detail.project.status, state);
  detail.video = state.video;
  detail.image_sequence = state.image_sequence;
}

// The run whose journal is to be read. Runs of older programs have none of their own.
std::optional<Uuid> run_with_journal(const tasks::TaskRecord& task) {
  for (const tasks::TaskRun& run : task.runs)
    if (run.run_id == task.run_id && run.kind != "legacy") return run.run_id;
  return std::nullopt;
}

void add_activity(const project::IndexedProject& project, const tasks::TaskRecord* task,
                  ProjectTaskDetail& detail) {
  activity::JournalQuery query = {
      .project_folder = project.folder,
      .project_id = project.id,
      .task_id = task ? std::optional(task->task_id) : project.metadata.workspace_task_id,
      .run_id = task ? run_with_journal(*task) : std::nullopt,
      .private_paths = {project.folder}};
  if (project.metadata.source_path) query.private_paths.push_back(*project.metadata.source_path);
  auto latest = activity::load_latest_activity_events(query);
  if (latest && *latest) {
    detail.activity_events = std::move((*latest)->events);
    detail.activity_journal_persisted = (*latest)->journal_persisted;
    return;
  }
  auto logs =
      latest ? read_log_tail(project.folder, activity::collect_private_tokens(query.private_paths))
             : Result<std::vector<TaskLogLine>>(fail("the journal can't be read"));
  if (logs) {
    detail.logs = *std::move(logs);
  } else {
    detail.logs_unavailable = true;
  }
}

}  // namespace

Result<ProjectTaskDetail> get_project_task_detail(Services& services, const OneProject& request) {
  const Uuid id = TRY(read_project_id(request.project_id));
  auto [project, summary] = TRY(pipeline::load_project_summary(id));
  const auto tasks = services.tasks.list();
  if (!tasks) return fail(tasks.error().coded());
  const tasks::TaskRecord* task = tasks::first_task_of_project(*tasks, id);
  if (task) summary.status = tasks::project_status(task->status);

  const ProjectMetadata& metadata = project.metadata;
  ProjectTaskDetail detail = {.project = std::move(summary),
                              .source_path = metadata.source_path.value_or(""),
                              .projects_root = project.folder.parent_path()};
  if (metadata.reshoot) detail.base_project_id = metadata.reshoot->base_project_id;
  if (metadata.output) {
    detail.input_images = metadata.output->input_images;
    detail.registered_images = metadata.output->registered_images;
  }
  if (metadata.imported) {
    detail.imported = imported_status(*metadata.imported, detail.project);
    return detail;
  }
  detail.input_type = metadata.input_type;
  const auto paths = project::build_project_paths(id, project.folder);
  add_state(TRY(pipeline::load_pipeline_state(paths)), metadata.input_type, detail);
  add_activity(project, task, detail);
  return detail;
}

}  // namespace torvane::commands
