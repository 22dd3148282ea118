#include "tasks/task_run.h"

#include "base/log.h"
#include "base/numbers.h"
#include "json/file.h"
#include "json/json.h"
#include "platform/processors.h"
#include "presets/current_config.h"
#include "project/project_documents.h"
#include "tasks/actual_configuration.h"
#include "tasks/projects/project_end.h"
#include "tasks/records/task_order.h"
#include "tasks/task_failure.h"

namespace torvane::tasks {

using activity::PipelineEvent;
using pipeline::PipelineResult;
using namespace std::chrono_literals;

namespace {

// Which of the engines a program is, by the name of its file.
PipelineEngine engine_of(const Path& program) {
  const std::string name = program.filename();
  if (name.contains("brush")) return PipelineEngine::kBrush;
  return name.contains("colmap") ? PipelineEngine::kColmap : PipelineEngine::kFfmpeg;
}

// The card that the trainer works on.
process::BrushDeviceSnapshot describe_device(const activity::RuntimeSnapshot& picture) {
  const auto known = [&](const char* name) {
    const auto found = picture.config.find(name);
    return found == picture.config.end() ? std::nullopt : std::optional(found->second);
  };
  const auto memory = known("device_total_memory_mb");
  return {.name = *picture.device,
          .total_memory_mb = memory ? parse_number<uint64_t>(*memory) : std::nullopt,
          .driver_version = known("device_driver_version")};
}

// One entry for each process of the trainer. True for a new one.
bool note_training(TaskRun& run, const PipelineEvent& event) {
  const activity::RuntimeSnapshot& picture = *event.runtime;
  if (picture.process_id == 0) return false;
  auto& executions = run.brush_executions;
  const bool begins = executions.empty() || executions.back().process_id != picture.process_id;
  if (begins) {
    executions.push_back({.operation = event.operation,
                          .process_id = picture.process_id,
                          .started_at = event.timestamp});
    run.current_brush_execution = executions.size() - 1;
  }
  engines::BrushExecutionSnapshot& execution = executions.back();
  execution.backend = picture.backend;
  if (picture.device) execution.device = describe_device(picture);
  execution.config = picture.config;
  return begins;
}

void note_engine_end(TaskRun& run, const process::Exited& exited) {
  run.last_engine = engine_of(exited.executable);
  run.last_exit_code = exited.exit_code;
  if (run.last_engine != PipelineEngine::kBrush || run.brush_executions.empty()) return;
  run.brush_executions.back().ended_at = now();
  run.brush_executions.back().exit_code = exited.exit_code;
}

// What the project's own document says of the run.
void take_in_state(TaskRecord& task, const json::Value& state) {
  task.actual_configuration = summarize_state(state);
  task.generation_policy.reset();
  if (auto policy = json::from_value<presets::GenerationPolicy>(
          *task.actual_configuration->find("generation_policy")))
    task.generation_policy = *std::move(policy);
  task.automatically_retried = *task.actual_configuration->find("automatically_retried")->boolean();
  if (const json::Value* hardware = state.find("resolvedHardware"))
    if (auto plan = json::from_value<process::ResolvedHardwarePlan>(*hardware))
      task.resolved_hardware = task.runs.back().resolved_hardware = *std::move(plan);
  auto& trainings = task.runs.back().brush_executions;
  const json::Value* settings = state.at("/brushTraining/resolved");
  if (trainings.empty() || trainings.back().configuration || !settings) return;
  if (auto told = json::from_value<presets::ResolvedBrushTrainingPreset>(*settings))
    trainings.back().configuration = *std::move(told);
}

// Nothing changes where it can't be read.
std::optional<json::Value> read_state(const TaskRecord& task) {
  if (!task.project_path) return std::nullopt;
  auto state = json::read_file<json::Value>(*task.project_path / "state.json");
  return state ? std::optional(*std::move(state)) : std::nullopt;
}

void end_record(TaskRecord& task, const Result<PipelineResult>& result) {
  task.result.reset();
  if (result) {
    if (auto value = json::to_value(*result)) task.result = *std::move(value);
    task.status = TaskStatus::kCompleted;
    task.stage = PipelineStage::kCompleted;
    task.progress = task.estimated_progress = 100;
  } else {
    task.error = describe_failure(result.error(), task);
    const bool cancelled = result.error().is_cancelled();
    task.status = cancelled ? TaskStatus::kCancelled : TaskStatus::kFailed;
    task.stage = cancelled ? PipelineStage::kCancelled : PipelineStage::kFailed;
  }
  TaskRun& run = task.runs.back();
  run.error = task.error;
  run.ended_at = task.updated_at = now();
  // Who stops a run doesn't wait for what its engine would tell.
  if (!run.brush_executions.empty() && !run.brush_executions.back().ended_at)
    run.brush_executions.back().ended_at = run.ended_at;
  task.eta_seconds.reset();
}

}  // namespace

TaskService::Run::Run(TaskService& service, const TaskRecord& task, platform::FileLock lock)
    : task_id(task.task_id),
      run_id(*task.run_id),
      generation_lock(std::move(lock)),
      progress([&service, this](PipelineEvent event) { service.apply(*this, std::move(event)); }) {
  progress.follow(context);
  context.events = [&service, this](const process::ProcessEvent& event) {
    service.apply(*this, event);
  };
  for (const ObserveRun& observe : service.setup_.observers) observers.push_back(observe(task));
}

void TaskService::Run::save_soon() {
  std::lock_guard lock(mutex);
  unsaved = urgent = true;
  news.notify_all();
}

void TaskService::work(const std::shared_ptr<Run>& run, const RunOrder& order) {
  if (order.task.project_path) begin_journal(*run);
  const auto result = [&]() -> Result<PipelineResult> {
    try {
      const std::jthread attendant([&](const std::stop_token& over) { attend(*run, over); });
      const std::jthread forecaster([&](const std::stop_token& over) { foresee(*run, over); });
      const auto scope = presets::enter_config_scope(
          presets::resolve_saved_pipeline_config(order.task.configuration));
      platform::give_way_to_others();
      return setup_.work(order, run->context);
    } catch (const std::exception& unexpected) {
      log::error("tasks", "A run has ended abnormally: {}", unexpected.what());
      return fail("执行监督器异常结束");
    }
  }();
  finish(*run, result);
}

void TaskService::begin_journal(Run& run) {
  const auto task = store_.find(run.task_id);
  if (!task || !task->project_path) return;
  const activity::RunHeader header{.task_id = run.task_id,
                                   .run_id = run.run_id,
                                   .project_id = task->project_id,
                                   .started_at = task->runs.back().started_at};
  run.journal.start(*task->project_path, header);
}

// Keeps the files up to date while the run works.
void TaskService::attend(Run& run, const std::stop_token& over) {
  Run::Clock::time_point next_second = run.start, next_save = run.start;
  bool journal_known = false;
  while (!over.stop_requested()) {
    bool save = false, news = false;
    {
      std::unique_lock lock(run.mutex);
      run.news.wait_for(lock, over, 250ms, [&] { return run.urgent; });
      news = std::exchange(run.urgent, false);
      save = news || (run.unsaved && Run::Clock::now() >= next_save);
      if (save) run.unsaved = false;
    }
    const auto journal = journal_known ? std::nullopt : run.journal.registration();
    if (journal) {
      journal_known = true;
      register_log(run, *journal);
    }
    if (news) note_state(run);
    if (news || Run::Clock::now() >= next_second) {
      if (const auto task = store_.find(run.task_id)) running_task_.show(*task);
      if (running_task_.is_asked_to_stop(run.run_id)) (void)cancel(run.task_id, run.run_id);
    }
    if (Run::Clock::now() >= next_second) {
      run.progress.tick();
      keep_folder_name(run);
      next_second = Run::Clock::now() + 1s;
    }
    if (save) {
      const auto begin = Run::Clock::now();
      if (const auto saved = store_.save(); !saved)
        log::warning("tasks", "Could not save the progress: {}", saved.error().text());
      // However many tasks there are, saving them takes a hundredth of the time at most.
      next_save = begin + std::max<Run::Clock::duration>(2s, 100 * (Run::Clock::now() - begin));
    }
  }
}

// A run knows its files by their paths: if somebody renamed the project's folder, all of its work
// would be lost in the end.
void TaskService::keep_folder_name(const Run& run) {
  const auto task = store_.find(run.task_id);
  if (!task || !task->project_path || platform::path_exists(*task->project_path)) return;
  const Path& folder = *task->project_path;
  const auto names = platform::list_folder(folder.parent_path());
  if (!names) return;
  for (const std::string& name : *names) {
    if (!project::read_verified_metadata(folder.parent_path() / name, *task->project_id)) continue;
    if (platform::move_new(folder.parent_path() / name, folder))
      run.context.report(
          {.message = "生成期间不能给项目文件夹改名，已改回原来的名称", .warning = true});
    return;
  }
}

// Between its stages a run settles what it works with.
void TaskService::note_state(const Run& run) {
  const auto task = store_.find(run.task_id);
  const auto state = task ? read_state(*task) : std::nullopt;
  if (!state) return;
  store_.change(run.task_id, [&](TaskRecord& latest) {
    if (latest.run_id == run.run_id && is_active(latest.status)) take_in_state(latest, *state);
  });
}

// Each stage knows better than the one before what is to be done. Looking at captures may take a
// while.
void TaskService::foresee(Run& run, const std::stop_token& over) {
  if (!setup_.estimate_time) return;
  process::RunContext look{.cancel = run.context.cancel.child()};
  const std::stop_callback end(over, [&] { look.cancel.cancel(); });
  std::optional<PipelineStage> known;
  std::unique_lock lock(run.mutex);
  while (run.news.wait(lock, over, [&] { return run.stage != known; })) {
    const PipelineStage stage = run.stage;
    known = stage;
    lock.unlock();
    const auto task = store_.find(run.task_id);
    if (task && task->project_path)
      if (const auto steps = setup_.estimate_time(*task, look)) run.forecast.expect(*steps);
    lock.lock();
  }
}

void TaskService::apply(Run& run, PipelineEvent event) {
  bool urgent = false, applied = false;
  store_.change(run.task_id, [&](TaskRecord& task) {
    if (task.run_id != run.run_id || !is_active(task.status)) return;
    applied = true;
    urgent = apply_event(task, event);
    task.eta_seconds = run.forecast.seconds_left(event);
    if (event.runtime && event.engine == PipelineEngine::kBrush)
      urgent |= note_training(task.runs.back(), event);
  });
  if (!applied) return;
  run.journal.record(event);
  for (const auto& observer : run.observers) observer->hear(event);
  news_.add_event(event);
  {
    std::lock_guard lock(run.mutex);
    run.unsaved = true;
    run.stage = event.stage;
    if (event.acceleration) run.acceleration = event.acceleration;
  }
  if (urgent || event.level == activity::EventLevel::kError) {
    news_.add_change(run.task_id);
    run.save_soon();
  }
}

void TaskService::apply(Run& run, const process::ProcessEvent& event) {
  if (const auto* exited = std::get_if<process::Exited>(&event)) {
    store_.change(run.task_id,
                  [&](TaskRecord& task) { note_engine_end(task.runs.back(), *exited); });
  } else if (const auto* opened = std::get_if<process::LogOpened>(&event)) {
    const auto task = store_.find(run.task_id);
    if (!task || !task->project_path) return;
    auto log =
        activity::describe_log_file(*task->project_path / "logs", opened->path, opened->start);
    if (log) register_log(run, *std::move(log));
  }
}

void TaskService::register_log(Run& run, activity::RegisteredLog log) {
  store_.change(run.task_id, [&](TaskRecord& task) {
    activity::register_run_log(task.runs.back().logs, std::move(log));
  });
  std::lock_guard lock(run.mutex);
  run.unsaved = true;
}

void TaskService::finish(Run& run, const Result<PipelineResult>& result) {
  const auto journal = run.journal.close();
  std::optional<TaskRecord> task = store_.find(run.task_id);
  const bool is_current = task && task->run_id == run.run_id;
  if (is_current) {
    activity::RunLogs& logs = task->runs.back().logs;
    if (journal) activity::register_run_log(logs, *journal);
    activity::close_run_logs(logs);
    if (const auto state = read_state(*task)) take_in_state(*task, *state);
    const auto elapsed = Run::Clock::now() - run.start;
    task->elapsed_ms = task->elapsed_offset_ms +
                       std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count();
    end_record(*task, result);
    for (const auto& observer : run.observers) observer->end(*task, result);
    store_.change(run.task_id, [&](TaskRecord& latest) {
      task->revision = latest.revision + 1;  // the user may have cancelled meanwhile
      latest = *task;
    });
    settle_project(*task);
    if (const auto saved = store_.save(run.task_id); !saved) {
      log::warning("tasks", "Could not persist task terminal state: {}", saved.error().text());
    } else if (result && task->project_path) {
      finish_publication(*task->project_path);
    }
    running_task_.show(*task);
  }
  run.generation_lock.reset();
  run_.hold()->reset();
  idle_.notify_all();
  if (is_current) news_.add_change(run.task_id);
}

}  // namespace torvane::tasks
