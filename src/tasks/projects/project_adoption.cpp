// Projects without a task: made before there were tasks, by the console while no other program ran,
// on another machine, or back from the trash.
#include "base/log.h"
#include "base/text.h"
#include "json/json.h"
#include "pipeline/project_list/project_summary.h"
#include "pipeline/publication/publication_record.h"
#include "pipeline/state/run_documents.h"
#include "platform/random.h"
#include "presets/current_config.h"
#include "project/catalog.h"
#include "tasks/actual_configuration.h"
#include "tasks/generation_lock.h"
#include "tasks/projects/project_end.h"
#include "tasks/records/task_order.h"
#include "tasks/task_service.h"

namespace torvane::tasks {
namespace {

using pipeline::PipelineStateFile;
using project::ProjectIndexEntry;
using project::ProjectMetadata;

constexpr size_t kMostLogs = 32;

activity::RunLogs find_logs(const Path& folder) {
  activity::RunLogs logs;
  const auto names = platform::list_folder(folder);
  if (!names) return logs;
  for (const std::string& name : *names) {
    if (logs.size() == kMostLogs) break;
    if (Path(name).extension() != ".log") continue;
    if (auto log = activity::describe_log_file(folder, folder / name, 0))
      activity::register_run_log(logs, *std::move(log));
  }
  activity::close_run_logs(logs);
  return logs;
}

Result<json::Value> describe_result(const project::ProjectPaths& paths,
                                    const PipelineStateFile& state,
                                    const ProjectMetadata& project) {
  pipeline::PipelineResult result = pipeline::published_result(paths, state, project);
  if (!result.warning && state.inputs && !state.inputs->unused.empty())
    result.warning = "部分素材未能参与生成：" + join(state.inputs->unused, "、");
  return json::to_value(result);
}

TaskStatus status_of(ProjectSummaryStatus status) {
  for (const auto ended : {TaskStatus::kCompleted, TaskStatus::kFailed, TaskStatus::kCancelled})
    if (project_status(ended) == status) return ended;
  return TaskStatus::kInterrupted;
}

TaskRun only_run(const ProjectMetadata& project, const PipelineStateFile& state,
                 const Path& logs_folder) {
  return {.run_id = platform::random_uuid(),
          .kind = "legacy",
          .started_at = project.started_at.value_or(project.created_at),
          .ended_at = project.completed_at.value_or(now()),
          .logs = find_logs(logs_folder),
          .resolved_hardware = state.resolved_hardware};
}

Result<TaskRecord> describe_task(const project::ProjectPaths& paths, const PipelineStateFile& state,
                                 const ProjectMetadata& project) {
  const json::Value summary = summarize_state(TRY(json::to_value(state)));
  const TaskRun run = only_run(project, state, paths.logs_dir);
  TaskRecord task{
      .ordinary_image_preparation_version = state.ordinary_image_preparation_version,
      .camera_grouping_policy_version = state.camera_grouping_policy_version,
      .ba_policy_version = state.ba_policy_version,
      .brush_execution_options = state.brush_training.execution_options,
      .task_id = project.workspace_task_id.value_or(platform::random_uuid()),
      .run_id = run.run_id,
      .project_id = project.id,
      .project_path = paths.root,
      .input_path = project.source_path.value_or(Path()),
      .input_type = project.input_type,
      .quality = project.quality,
      .configuration_inferred = !state.configuration,
      .task_kind = project.reshoot ? "reshoot" : "generation",
      .planner_enabled = state.planner_enabled,
      .generation_policy = state.generation_policy,
      .automatically_retried = *summary.find("automatically_retried")->boolean(),
      .gpu_selection = state.gpu_selection,
      .resolved_hardware = state.resolved_hardware,
      .projects_root = paths.root.parent_path(),
      .configuration = state.configuration.value_or(presets::current_pipeline_config()->document),
      .actual_configuration = summary,
      .status = status_of(project.status),
      .stage = state.stage,
      .created_at = project.created_at,
      .updated_at = project.completed_at.value_or(project.created_at),
      .elapsed_ms = project.duration_ms.value_or(0),
      .runs = {run}};
  if (project.workspace_task_id) task.source = "gui";
  if (project.reshoot) task.base_project_id = project.reshoot->base_project_id;
  if (state.creation) task.creation_intent = state.creation->intent;
  if (project.output) task.result = TRY(describe_result(paths, state, project));
  if (project.failure_message) {
    task.error = TaskError{.code = "pipeline_failed",
                           .message = *project.failure_message,
                           .facts = project.failure_facts};
    for (const auto& [source, log] : run.logs) task.error->log_sources.push_back(source);
  }
  return task;
}

// A task that lost its project, and has it again.
void take_project(TaskRecord& task, const TaskRecord& found) {
  task.project_deleted = false;
  task.project_id = found.project_id;
  task.project_path = found.project_path;
  task.status = found.status;
  task.stage = found.stage;
  task.actual_configuration = found.actual_configuration;
  task.ordinary_image_preparation_version = found.ordinary_image_preparation_version;
  task.camera_grouping_policy_version = found.camera_grouping_policy_version;
  task.ba_policy_version = found.ba_policy_version;
  task.generation_policy = found.generation_policy;
  task.result = found.result;
  task.automatically_retried = task.automatically_retried || found.automatically_retried;
  ++task.revision;
  if (task.runs.empty()) return;
  const activity::RunLogs& logs = found.runs[0].logs;
  task.runs.back().logs.insert(logs.begin(), logs.end());
}

// The catalog has forgotten a project that went to the trash, and all of them when it was damaged.
// By itself it finds only what lies in the usual folder. Gives those that it knows again.
std::vector<Uuid> look_where_they_were(const std::vector<ProjectIndexEntry>& projects) {
  std::vector<Uuid> found;
  const auto saved = project::update_project_index([&](std::vector<ProjectIndexEntry>& entries) {
    for (const ProjectIndexEntry& project : projects) {
      if (std::ranges::find(entries, project.id, &ProjectIndexEntry::id) != entries.end() ||
          !project::read_verified_metadata(project.path, project.id))
        continue;
      entries.push_back(project);
      found.push_back(project.id);
    }
    return !found.empty();
  });
  return saved ? found : std::vector<Uuid>();
}

// Where the task's project was before it went to the trash.
std::optional<ProjectIndexEntry> former_place(const TaskRecord& task) {
  if (!task.project_deleted || !task.creation_intent) return std::nullopt;
  return ProjectIndexEntry{task.creation_intent->project_id, task.creation_intent->project_path};
}

}  // namespace

ServiceResult<> TaskService::adopt_restored_projects() {
  std::vector<ProjectIndexEntry> places;
  store_.for_each([&](const TaskRecord& task) {
    if (const auto place = former_place(task)) places.push_back(*place);
  });
  const auto is_back = [](const ProjectIndexEntry& project) {
    return project::read_verified_metadata(project.path, project.id).has_value();
  };
  return std::ranges::any_of(places, is_back) ? adopt_projects() : ServiceResult<>();
}

ServiceResult<> TaskService::adopt_projects() {
  TRY(recover_first());
  std::vector<ProjectIndexEntry> places;
  store_.for_each([&](const TaskRecord& task) {
    if (task.project_id && task.project_path) {
      places.push_back({*task.project_id, *task.project_path});
    } else if (const auto place = former_place(task)) {
      places.push_back(*place);
    }
  });
  // Those who show lists read them again.
  for (const Uuid& project : look_where_they_were(places))
    for (const Uuid& task :
         store_.ids_if([&](const auto& one) { return one.project_id == project; }))
      news_.add_change(task);
  // It becomes ours when it has ended.
  const auto other = other_programs_task();
  const auto overview = TRY(pipeline::build_project_overview());
  std::vector<Uuid> adopted;
  for (const pipeline::ProjectSummary& summary : overview.projects) {
    const auto launches = launches_.hold();
    const auto knows = [&](const TaskRecord& task) {
      return task.project_id == summary.id && !task.project_deleted;
    };
    if (store_.find_if(knows) || (other && knows(*other))) continue;
    // A project that is "running" may be just that, in another program.
    std::optional<platform::FileLock> generation;
    if (summary.status == ProjectSummaryStatus::kRunning) {
      auto lock = take_generation_lock(setup_.generation_lock);
      if (!lock) continue;
      generation = *std::move(lock);
    }
    const auto task = adopt_project(summary.id, summary.project_path);
    if (!task) {
      log::warning("tasks", "Project {} gets no task: {}", summary.id.text(), task.error().text());
    } else if (*task) {
      adopted.push_back(**task);
    }
  }
  // Once for all of them: each time all tasks are written.
  if (const auto saved = store_.save(); !saved)
    log::warning("tasks", "The tasks of projects aren't saved: {}", saved.error().text());
  for (const Uuid& task : adopted) news_.add_change(task);
  return {};
}

ServiceResult<std::optional<Uuid>> TaskService::adopt_project(const Uuid& id, const Path& folder) {
  const auto paths = project::build_project_paths(id, folder);
  const auto state = pipeline::load_pipeline_state(paths);
  if (!state) return std::nullopt;  // an imported model, or too old for its generation to go on
  const auto project = TRY(project::read_verified_metadata(folder, id));
  TaskRecord found = TRY(describe_task(paths, *state, project));
  // The project was in the trash.
  const auto earlier =
      store_.find_if([&](const TaskRecord& task) { return task.project_id == id; });
  if (earlier) {
    found.task_id = earlier->task_id;
  } else if (store_.is_unreadable(found.task_id)) {
    found.task_id = platform::random_uuid();  // that record stays as it is, beside this one
  }
  settle_project(found);
  bool busy = false;
  const bool known = store_.change(found.task_id, [&](TaskRecord& task) {
    busy = is_active(task.status);
    if (!busy) take_project(task, found);
  });
  if (busy) return std::nullopt;
  if (!known) TRY(store_.put(found));
  return found.task_id;
}

}  // namespace torvane::tasks
