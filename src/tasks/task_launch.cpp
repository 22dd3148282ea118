// From a saved task to a run that works: everything that it depends on is looked at again, and
// nothing has changed when it is refused.
#include "base/failure_name.h"
#include "base/threads.h"
#include "json/json.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/recovery/preparation_log.h"
#include "pipeline/state/project_creation.h"
#include "platform/files.h"
#include "platform/random.h"
#include "presets/current_config.h"
#include "project/catalog.h"
#include "project/projects_root.h"
#include "tasks/actual_configuration.h"
#include "tasks/generation_lock.h"
#include "tasks/records/task_order.h"
#include "tasks/requests/generation_choices.h"
#include "tasks/requests/intended_project.h"
#include "tasks/requests/seen_capture.h"
#include "tasks/task_failure.h"
#include "tasks/task_run.h"

namespace torvane::tasks {
namespace {

using json::Value;
using namespace std::chrono_literals;

Result<pipeline::PipelineStateFile> load_state(const Uuid& project, const Path& folder) {
  const project::ProjectPaths paths = project::build_project_paths(project, folder);
  pipeline::PreparationLog log(paths);
  return TRY_CONTEXT(pipeline::read_project_documents(paths, log), "preparation_id=" + log.id())
      .state;
}

// What the project has settled holds for all its runs.
Result<> take_over_project(TaskRecord& task) {
  // The catalog knows where a project lies that has been moved.
  if (!platform::path_exists(*task.project_path))
    if (const auto entry = project::find_index_entry(*task.project_id))
      task.project_path = entry->path;
  const auto state = TRY(load_state(*task.project_id, *task.project_path));
  task.quality = state.preset;
  task.ordinary_image_preparation_version = state.ordinary_image_preparation_version;
  task.camera_grouping_policy_version = state.camera_grouping_policy_version;
  task.ba_policy_version = state.ba_policy_version;
  task.planner_enabled = state.planner_enabled;
  if (state.configuration) task.configuration = *state.configuration;
  task.generation_policy = state.generation_policy;
  task.actual_configuration = summarize_state(TRY(json::to_value(state)));
  task.automatically_retried = task.automatically_retried ||
                               *task.actual_configuration->find("automatically_retried")->boolean();
  return {};
}

// Tells what is wrong with a project that nobody has a task for.
ServiceResult<> look_up_project(const Uuid& id) {
  const auto found = [&]() -> Result<> {
    TRY(load_state(id, TRY(project::find_index_entry(id)).path));
    return {};
  }();
  if (found) return {};
  if (is_named(found.error(), FailureName::kUnknownProject))
    return fail("TASK_NOT_FOUND", "项目任务不存在");
  return std::unexpected(run_failure_error(found.error(), std::nullopt, std::nullopt));
}

ServiceResult<> continue_in_project(TaskRecord& task) {
  if (!task.project_path) return fail("INVALID_DATA", "The saved project location is missing");
  if (const auto taken = take_over_project(task); !taken)
    return std::unexpected(run_failure_error(taken.error(), task.task_id, task.run_id));
  return {};
}

const Value* find_parameter(const TaskRecord& task, std::string_view name) {
  return task.request_parameters ? task.request_parameters->find(name) : nullptr;
}

// Older requests name only a path, which the run itself looks at.
bool names_captures(const TaskRecord& task) {
  const Value* inputs = find_parameter(task, "inputs");
  return inputs && !inputs->is_null();
}

// Whatever is wrong with the project now, it isn't the one that an agent has agreed to.
ServiceError reshoot_refusal(const Error& failure) {
  ServiceError refusal = fail("INPUT_CHANGED", failure).error();
  refusal.message = failure.message_text();
  if (is_named(failure, FailureName::kChangedSourceProject)) {
    refusal.message = "Reshoot source changed; inspect and confirm again";
  } else if (!is_named(failure, FailureName::kUnfinishedSource) &&
             !is_named(failure, FailureName::kIncompleteSource)) {
    return failure;
  }
  return refusal;
}

ServiceResult<> check_single_source(const TaskRecord& task) {
  const Value* saved = find_parameter(task, "videoSourceIdentity");
  if (!saved || !saved->string()) return {};
  return check_seen_capture(task.input_path, *saved->string());
}

ServiceResult<> take_creation_intent(TaskRecord& task, const Uuid& run_id) {
  TRY(project::prepare_projects_root(task.projects_root));
  auto intent = TRY(build_creation_intent(task, run_id));
  if (!task.creation_intent) {
    task.creation_intent = std::move(intent);
  } else if (task.creation_intent->request_identity != intent.request_identity ||
             task.creation_intent->intent_id != task.task_id) {
    return fail("INVALID_DATA", "Project creation intent does not match the saved request");
  } else if (!pipeline::adopt_project_creation(*task.creation_intent)) {
    task.creation_intent = std::move(intent);  // something else has taken the folder since
  }
  return {};
}

void begin_run(TaskRecord& task, const Uuid& run_id, bool continued) {
  if (task.error && !task.runs.empty() && !task.runs.back().error)
    task.runs.back().error = task.error;
  TaskRun run{
      .run_id = run_id, .kind = continued ? "continue" : task.task_kind, .started_at = now()};
  if (continued) run.continued_from_status = task.status;
  task.runs.push_back(std::move(run));

  task.run_id = run_id;
  task.status = TaskStatus::kStarting;
  task.elapsed_offset_ms = task.elapsed_ms;
  task.progress = task.estimated_progress = 0;
  task.current = task.total = 0;
  task.sequence = 0;
  task.unit.reset();
  task.eta_seconds.reset();
  task.runtime.reset();
  task.error.reset();
  task.stage.reset();
  task.substage.reset();
  task.operation.reset();
  task.recent_events.clear();
  task.updated_at = now();
  ++task.revision;
}

ServiceError busy(const TaskRecord& active) {
  const Error running = named(FailureName::kGenerationRuns, Error::message("已有任务正在运行"));
  ServiceError error = fail("TASK_BUSY", running).error();
  error.task_id = active.task_id;
  error.run_id = active.run_id;
  return error;
}

bool works(const TaskRecord& task) { return is_active(task.status); }

}  // namespace

ServiceResult<LaunchOutcome> TaskService::start(const Uuid& task_id, const Caller& caller) {
  return launch(task_id, std::nullopt, caller);
}

ServiceResult<LaunchOutcome> TaskService::create_and_start(const TaskRequest& request,
                                                           const Caller& caller) {
  const Uuid task_id = TRY(create(request, caller)).task_id;
  auto started = start(task_id, caller);
  if (!started) (void)delete_task(task_id);
  return started;
}

ServiceResult<LaunchOutcome> TaskService::continue_run(const Uuid& task_id, const Uuid& run_id,
                                                       const Caller& caller) {
  return launch(task_id, run_id, caller);
}

ServiceResult<LaunchOutcome> TaskService::resume_project(const Uuid& project_id,
                                                         const Caller& caller) {
  std::vector<TaskRecord> tasks = TRY(list());
  const TaskRecord* task = first_task_of_project(tasks, project_id);
  if (!task) {
    for (const TaskRecord& other : tasks)
      if (is_active(other.status)) return std::unexpected(busy(other));
    TRY(look_up_project(project_id));
    TRY(adopt_projects());
    tasks = TRY(list());
    task = first_task_of_project(tasks, project_id);
  }
  if (!task) return fail("TASK_NOT_FOUND", "项目任务不存在");
  if (!task->run_id) return fail("INVALID_DATA", "The saved task execution identity is missing");
  return continue_run(task->task_id, *task->run_id, caller);
}

// The lock file is taken first: whoever can't generate now needn't wait until all captures have
// been looked at.
ServiceResult<LaunchOutcome> TaskService::launch(const Uuid& task_id,
                                                 const std::optional<Uuid>& after_run,
                                                 const Caller& caller) {
  TRY(recover_first());
  // Its project may be back from the trash.
  if (TRY(find(task_id)).project_deleted) TRY(adopt_projects());
  const auto held = launches_.hold(TRY(lock_unless_cancelled(launches_.mutex(), caller.cancel)));
  const std::optional<TaskRecord> before = store_.find(task_id);
  if (!before) return fail("TASK_NOT_FOUND", "任务不存在");
  const bool continued = after_run.has_value();
  if (continued && before->run_id != after_run)
    return fail("STALE_RUN_ID", "The task execution has changed");
  if (!continued && before->status != TaskStatus::kCreated)
    return LaunchOutcome{task_id, before->revision, before->status, before->run_id};
  if (continued && !can_be_continued(before->status))
    return fail("TASK_NOT_RESUMABLE",
                "Only failed, cancelled, or interrupted tasks may be continued");
  if (const auto other = store_.find_if(works)) return std::unexpected(busy(*other));
  if (const auto hold = held->lock()) return fail("TASK_BUSY", hold->refusal);
  TRY(let_last_run_leave(caller.cancel));
  platform::FileLock lock = TRY(take_generation_lock(setup_.generation_lock));

  TaskRecord task = *before;
  if (task.project_id) {
    TRY(continue_in_project(task));
  } else {
    TRY(prepare_first_run(task, caller));
  }
  TRY(caller.cancel.check());
  const Uuid run_id = platform::random_uuid();
  if (!task.project_id) TRY(take_creation_intent(task, run_id));
  begin_run(task, run_id, continued);
  store_.forget_earlier_events();  // whoever has followed the last run knows them

  TRY(store_.put(task));
  ServiceResult<> begun = store_.save(task_id);
  if (begun) {
    const auto run = std::make_shared<Run>(*this, task, std::move(lock));
    run->context.authorized_roots = caller.authorized_roots;
    begun = begin(run, task);
  }
  if (!begun) {
    (void)store_.put(*before);
    (void)store_.save(task_id);
    return std::unexpected(begun.error());
  }
  return LaunchOutcome{task_id, task.revision, task.status, run_id, true};
}

ServiceResult<std::shared_ptr<const void>> TaskService::hold_generations(std::string refusal) {
  TRY(recover_first());
  const auto held = launches_.hold();
  if (const auto other = store_.find_if(works)) return std::unexpected(busy(*other));
  TRY(let_last_run_leave({}));
  auto lock = TRY(take_generation_lock(setup_.generation_lock));
  const auto hold = std::make_shared<const Hold>(Hold{std::move(lock), std::move(refusal)});
  *held = hold;
  return hold;
}

// The task of the latest run has ended, but its thread may still be busy with that.
Result<> TaskService::let_last_run_leave(const CancelToken& cancel) const {
  auto run = run_.hold();
  while (*run) {
    TRY(cancel.check());
    idle_.wait_for(run.lock(), 100ms);
  }
  return {};
}

ServiceResult<> TaskService::begin(const std::shared_ptr<Run>& run, const TaskRecord& task) {
  const RunOrder order{task, [this, run = run.get()](const project::ProjectMetadata& project) {
                         return bind_project(*run, project);
                       }};
  *run_.hold() = run;
  // Whoever cancelled the task before there was a run to tell.
  if (store_.find(run->task_id)->status == TaskStatus::kCancelling) run->context.cancel.cancel();
  try {
    worker_ = std::jthread([this, run, order] { work(run, order); });
  } catch (const std::system_error& error) {  // the system gives no more threads
    run_.hold()->reset();
    return fail("START_FAILED", error.what());
  }
  news_.add_change(run->task_id);
  return {};
}

ServiceResult<> TaskService::prepare_first_run(TaskRecord& task, const Caller& caller) {
  if (!task.generation_policy) {
    task.planner_enabled = true;
    task.configuration = presets::current_pipeline_config()->document;
    task.request_parameters = TRY(normalize_request_generation_policy(task.request_parameters));
    task.generation_policy = TRY(read_choices(task.request_parameters)).policy;
  }
  process::RunContext look = caller.context();
  if (const Value* options = find_parameter(task, "reshootOptions");
      options && !json::from_value<std::optional<pipeline::ReshootOptions>>(*options))
    return fail("INVALID_ARGUMENT", "Invalid saved reshoot options");
  const GenerationChoices choices = TRY(choices_of(task));
  TRY(caller.check(*choices.inputs));
  if (!names_captures(task)) return check_single_source(task);
  // An agent is told at once; others hear it from the run, which looks again.
  if (task.source == "mcp" && task.base_project_id && choices.reshoot)
    if (const auto checked =
            setup_.check_reshoot({*task.base_project_id, *choices.reshoot}, *choices.inputs, look);
        !checked)
      return std::unexpected(reshoot_refusal(checked.error()));
  TRY(setup_.check_inputs(*choices.inputs,
                          {.policy = *task.generation_policy,
                           .camera_grouping_policy = task.camera_grouping_policy_version,
                           .quality = task.quality},
                          look));
  return check_single_source(task);
}

Result<> TaskService::bind_project(Run& run, const project::ProjectMetadata& project) {
  Result<> bound = fail("Task not found");
  store_.change(run.task_id, [&](TaskRecord& task) {
    const auto& intent = task.creation_intent;
    if (task.run_id != run.run_id || !is_active(task.status)) {
      bound = fail("The task execution has changed");
    } else if (project.workspace_task_id != run.task_id ||
               (intent && (project.id != intent->project_id ||
                           !same_path(project.project_path, intent->project_path)))) {
      bound = fail("Project creation binding mismatch");
    } else {
      task.project_id = project.id;
      task.project_path = project.project_path;
      ++task.revision;
      bound = {};
    }
  });
  TRY(bound);
  if (const auto saved = store_.save(run.task_id); !saved) return fail(saved.error().coded());
  begin_journal(run);
  news_.add_change(run.task_id);
  return {};
}

}  // namespace torvane::tasks
