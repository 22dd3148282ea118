// Generations as tasks: each survives the program, can be stopped and goes on later. The console
// and the desktop program use the same service; each roots it in a folder of its own.
//
// All calls may come from any thread, also from a listener. Lists, look-ups and cancelling answer
// at once. One generation runs at a time, on a thread of the service; a lock file keeps out those
// of other programs.
#pragma once

#include <condition_variable>

#include "base/guarded.h"
#include "pipeline/inputs/request_validation.h"
#include "pipeline/reshoot/base_project/confirmation.h"
#include "pipeline/run/pipeline_result.h"
#include "platform/file_lock.h"
#include "presets/time_baseline.h"
#include "project/project_metadata.h"
#include "tasks/caller.h"
#include "tasks/records/task_store.h"
#include "tasks/requests/request_parameters.h"
#include "tasks/run_observer.h"
#include "tasks/running_task.h"
#include "tasks/task_news.h"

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
using InputCheck = std::function<Result<>(const pipeline::GenerationInputs&,
                                          const pipeline::InputRules&, process::RunContext&)>;

// Refuses captures that can't be added to a finished project, and a project that can't take any.
using ReshootCheck = std::function<Result<>(
    const pipeline::ReshootRequest&, const pipeline::GenerationInputs&, process::RunContext&)>;

// What the steps of a run take, by what its project says now.
using TimeEstimate =
    std::function<Result<presets::StepTimes>(const TaskRecord&, process::RunContext&)>;

struct TaskServiceSetup {
  Path folder;           // where tasks.json lies; one program at a time uses it
  Path generation_lock;  // the same file for all programs
  RunWork work;
  InputCheck check_inputs;
  ReshootCheck check_reshoot;
  TimeEstimate estimate_time = {};  // without one there is no forecast
  // Each of them gets every run.
  std::vector<ObserveRun> observers = {};
  // The generation of another program is listed, followed and stopped like an own one, and becomes
  // an own task when it has ended. For programs that show all there is.
  bool shows_other_programs = false;
  std::string records_name =
      "Task records";  // in the refusal while another program uses the folder
};

struct TaskRequest {
  std::string source;  // who asks: "cli", "gui", "mcp"
  Path input_path;
  Path projects_root;
  std::optional<std::string> client_request_id;  // the same one never makes a second task
  RequestParameters parameters;
  std::optional<Uuid> task_id;
  Quality quality = Quality::kFast;
  bool planner_enabled = true;
};

struct LaunchOutcome {
  Uuid task_id;
  uint64_t revision = 0;
  TaskStatus status = TaskStatus::kStarting;
  std::optional<Uuid> run_id;
  bool started = false;  // false when the task had been started before
};

class TaskService {
 public:
  explicit TaskService(TaskServiceSetup setup);
  // Cancels the run and waits for its end.
  ~TaskService();
  TaskService(const TaskService&) = delete;
  TaskService& operator=(const TaskService&) = delete;

  // The listener hears of every change, one after another on a thread of its own. It is over when
  // the returned handle is gone.
  [[nodiscard]] TaskNews::Following follow(TaskListener listener);

  ServiceResult<std::vector<TaskRecord>> list();  // newest first
  ServiceResult<TaskRecord> find(const Uuid& task_id);
  ServiceResult<std::optional<TaskRecord>> find_active();
  // Of each project's newest task. Quicker than the list, which copies all that the tasks have
  // told.
  ServiceResult<std::map<Uuid, TaskStatus>> project_tasks();

  // A new task, or the one that the same request has made before.
  ServiceResult<TaskRecord> create(const TaskRequest& request, const Caller& caller = {});
  // The first run. Starting a second time changes nothing.
  ServiceResult<LaunchOutcome> start(const Uuid& task_id, const Caller& caller = {});
  // Both at once. Nothing is left of a task that can't start.
  ServiceResult<LaunchOutcome> create_and_start(const TaskRequest& request,
                                                const Caller& caller = {});
  // A new run after one that failed, was cancelled or interrupted. The run is the last that the
  // caller knows of.
  ServiceResult<LaunchOutcome> continue_run(const Uuid& task_id, const Uuid& run_id,
                                            const Caller& caller = {});
  // Continues the latest task of a project; one without a task gets it.
  ServiceResult<LaunchOutcome> resume_project(const Uuid& project_id, const Caller& caller = {});
  // The task ends some time later, mostly as cancelled.
  ServiceResult<TaskRecord> cancel(const Uuid& task_id, const Uuid& run_id);
  // For the next run.
  ServiceResult<> select_gpu(const Uuid& task_id, const process::GpuSelection& selection);

  // Every project of the catalog that no task knows gets one, so that it can be continued.
  ServiceResult<> adopt_projects();
  // Only when a project lies again where it was before it went to the trash. Otherwise quick.
  ServiceResult<> adopt_restored_projects();
  // The completed tasks of these projects are interrupted instead: their models are gone. The
  // reasons are for the user.
  ServiceResult<> report_lost_models(const std::map<Uuid, Error>& reasons);
  // Moves the project to the trash. No generation begins meanwhile. `release` closes what the
  // program still has open of it, or refuses.
  ServiceResult<> delete_project(const Uuid& project_id,
                                 const std::function<ServiceResult<>()>& release = {});
  // Forgets a task that has no project: it was never started, or ended before it had one.
  ServiceResult<> delete_task(const Uuid& task_id);

  // No generation begins until the handle is gone, whichever program asks; who asks this service is
  // refused with these words. Fails while one runs.
  ServiceResult<std::shared_ptr<const void>> hold_generations(std::string refusal);

  // A run may still be leaving when its task has ended.
  bool is_running() const;
  // What the run has found out about this machine, once it has.
  std::shared_ptr<const process::ColmapAccelerationStatus> acceleration() const;
  void wait_until_idle() const;

 private:
  struct Run;

  // Reads tasks.json once, and brings it up to date as soon as no other program generates. The
  // second one also waits where another thread is doing that.
  struct Recovery {
    std::optional<platform::FileLock> owner;  // of the folder
    std::vector<Uuid> doubtful;               // tasks that may not say what has become of them
  };
  ServiceResult<> recover();
  ServiceResult<> recover_first();
  ServiceResult<> load(Recovery& recovery);
  ServiceResult<> repair_tasks(Recovery& recovery);
  void prove_models();

  ServiceResult<std::optional<TaskRecord>> find_created(const TaskRequest& request,
                                                        const json::Value& parameters);
  ServiceResult<LaunchOutcome> launch(const Uuid& task_id, const std::optional<Uuid>& after_run,
                                      const Caller& caller);
  ServiceResult<> prepare_first_run(TaskRecord& task, const Caller& caller);
  Result<> let_last_run_leave(const CancelToken& cancel) const;
  ServiceResult<> begin(const std::shared_ptr<Run>& run, const TaskRecord& task);

  // Gives its task, which is not saved yet; nothing where it can't have one.
  ServiceResult<std::optional<Uuid>> adopt_project(const Uuid& id, const Path& folder);

  std::optional<TaskRecord> find_other_program(const Uuid& task_id) const;
  std::optional<TaskRecord> other_programs_task();
  void watch_other_programs();
  void take_over(TaskRecord task);

  std::shared_ptr<Run> current_run() const;  // null when none works

  // On the run's own threads.
  Result<> bind_project(Run& run, const project::ProjectMetadata& project);
  void begin_journal(Run& run);
  void register_log(Run& run, activity::RegisteredLog log);
  void work(const std::shared_ptr<Run>& run, const RunOrder& order);
  void attend(Run& run, const std::stop_token& over);
  void keep_folder_name(const Run& run);
  void note_state(const Run& run);
  void foresee(Run& run, const std::stop_token& over);
  void apply(Run& run, activity::PipelineEvent event);
  void apply(Run& run, const process::ProcessEvent& event);
  void finish(Run& run, const Result<pipeline::PipelineResult>& result);

  const TaskServiceSetup setup_;
  const RunningTaskFile running_task_;
  TaskStore store_;
  TaskNews news_;

  Guarded<Recovery> recovery_;
  std::atomic<bool> loaded_ = false, repaired_ = false;

  std::mutex creations_;  // held while a request is compared with those before it
  struct Hold {
    platform::FileLock generation;
    std::string refusal;
  };
  // Held by whoever begins a run or changes what one begins with.
  Guarded<std::weak_ptr<const Hold>, std::timed_mutex> launches_;

  Guarded<std::shared_ptr<Run>> run_;     // null when none works
  mutable std::condition_variable idle_;  // then

  const CancelToken closing_;
  std::jthread worker_, watcher_, prover_;
};

}  // namespace torvane::tasks
