// Generations as tasks: each survives the program, can be stopped and goes on later. The console
// and the desktop program use the same service; each roots it in a folder of its own.
//
// All calls may come from any thread. One generation runs at a time, on a thread of the service; a
// lock file keeps out those of other programs.
#pragma once

#include <condition_variable>

#include "pipeline/inputs/request_validation.h"
#include "pipeline/reshoot/source/confirmation.h"
#include "pipeline/run/pipeline_result.h"
#include "process/run_context.h"
#include "project/project_metadata.h"
#include "tasks/request_parameters.h"
#include "tasks/task_store.h"

namespace torvane::tasks {

// What the work for one run is given.
struct RunOrder {
  TaskRecord task;  // as the run found it
  // To be called once the run has its project, before it works in it.
  std::function<Result<>(const project::ProjectMetadata&)> project_bound;
};
using RunWork =
    std::function<Result<pipeline::PipelineResult>(const RunOrder&, process::RunContext&)>;

// Refuses captures that can't be used, or that have changed since the user confirmed them.
using InputCheck =
    std::function<Result<>(const pipeline::GenerationInputs&, const pipeline::InputRules&)>;

// The same for captures that are to be added to a finished project, and for that project.
using ReshootCheck =
    std::function<Result<>(const pipeline::ReshootRequest&, const pipeline::GenerationInputs&)>;

struct TaskServiceSetup {
  Path folder;           // where tasks.json lies; no other program uses it meanwhile
  Path generation_lock;  // the same file for all programs
  RunWork work;
  InputCheck check_inputs;
  ReshootCheck check_reshoot;
};

struct TaskRequest {
  std::string source;  // who asks: "cli", "gui", "mcp"
  Path input_path;
  Path projects_root;
  std::optional<std::string> client_request_id;  // the same one never makes a second task
  RequestParameters parameters;
  std::optional<Uuid> task_id;
  Quality quality = Quality::kFast;
};

struct LaunchOutcome {
  Uuid task_id;
  uint64_t revision = 0;
  TaskStatus status = TaskStatus::kStarting;
  std::optional<Uuid> run_id;
  bool started = false;  // false when the task had been started before
};

// What those who follow the tasks hear.
struct TaskUpdate {
  TaskRecord task;
  std::vector<activity::PipelineEvent> events;  // since the last update
  uint64_t dropped_event_count = 0;
};
using TaskListener = std::function<void(const TaskUpdate&)>;

class TaskService {
 public:
  explicit TaskService(TaskServiceSetup setup);
  // Cancels the run and waits for its end.
  ~TaskService();
  TaskService(const TaskService&) = delete;
  TaskService& operator=(const TaskService&) = delete;

  // One listener; it must not call the service.
  void follow(TaskListener listener);

  ServiceResult<std::vector<TaskRecord>> list();  // newest first
  ServiceResult<TaskRecord> find(const Uuid& task_id);
  ServiceResult<std::optional<TaskRecord>> find_active();

  // A new task, or the one that the same request has made before.
  ServiceResult<TaskRecord> create(const TaskRequest& request);
  // The first run. Starting a second time changes nothing.
  ServiceResult<LaunchOutcome> start(const Uuid& task_id);
  // A new run after one that failed, was cancelled or interrupted. The run is the last that the
  // caller knows of.
  ServiceResult<LaunchOutcome> continue_run(const Uuid& task_id, const Uuid& run_id);
  ServiceResult<LaunchOutcome> resume_project(const Uuid& project_id);
  // The task ends some time later, mostly as cancelled.
  ServiceResult<TaskRecord> cancel(const Uuid& task_id, const Uuid& run_id);
  // For the next run.
  ServiceResult<> select_gpu(const Uuid& task_id, const process::GpuSelection& selection);

  // A run may still be leaving when its task has ended.
  bool is_running() const;
  void wait_until_idle() const;

 private:
  struct Run;

  // With changes_ held.
  ServiceResult<> recover();
  ServiceResult<> repair_tasks();
  ServiceResult<std::optional<TaskRecord>> find_created(const TaskRequest& request,
                                                        const json::Value& parameters);
  ServiceResult<LaunchOutcome> launch(const Uuid& task_id, const std::optional<Uuid>& after_run);
  ServiceResult<> prepare_first_run(TaskRecord& task);
  void announce(const Uuid& task_id);

  std::shared_ptr<Run> current_run() const;  // null when none works

  // On the run's own threads.
  Result<> bind_project(Run& run, const project::ProjectMetadata& project);
  void begin_journal(Run& run);
  void register_log(Run& run, activity::RegisteredLog log);
  void work(const std::shared_ptr<Run>& run, const RunOrder& order);
  void attend(Run& run, const std::stop_token& over);
  void apply(Run& run, activity::PipelineEvent event);
  void apply(Run& run, const process::ProcessEvent& event);
  void finish(Run& run, const Result<pipeline::PipelineResult>& result);

  const TaskServiceSetup setup_;
  TaskStore store_;

  // Held by whoever reads, decides, changes and saves. Always taken before the mutexes below.
  std::mutex changes_;
  bool loaded_ = false;
  bool repaired_ = false;  // all tasks say what has become of their runs

  mutable std::mutex mutex_;  // over the members below
  mutable std::condition_variable idle_;
  std::shared_ptr<Run> run_;
  TaskListener listener_;

  std::jthread worker_;
};

}  // namespace torvane::tasks
