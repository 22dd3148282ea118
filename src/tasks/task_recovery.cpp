// What an earlier program has left in tasks.json. It may have been killed while a task ran, or
// between the publication of a model and the task's record of it.
#include "activity/journal.h"
#include "base/failure_name.h"
#include "base/log.h"
#include "json/json.h"
#include "pipeline/publication/publication_check.h"
#include "pipeline/publication/publication_record.h"
#include "pipeline/state/run_documents.h"
#include "project/project_documents.h"
#include "project/project_model.h"
#include "tasks/generation_lock.h"
#include "tasks/projects/project_end.h"
#include "tasks/records/task_order.h"
#include "tasks/task_service.h"

namespace torvane::tasks {
namespace {

using pipeline::PipelineResult;
using pipeline::PublicationTransaction;
using pipeline::PublishedState;

constexpr const char* kUnavailable = "ARTIFACT_UNAVAILABLE";
constexpr const char* kLostModel = "项目产物当前不可访问，可以使用现有恢复入口检查并修复";

bool names_output(const TaskRecord& task, const PublicationTransaction& transaction) {
  const auto result = task.result ? json::from_value<PipelineResult>(*task.result)
                                  : Result<PipelineResult>(fail("none"));
  return result && same_path(result->final_ply, transaction.destination(*task.project_path)) &&
         result->file_size == transaction.output.file_size &&
         result->splat_count == transaction.output.splat_count;
}

bool is_known_as_lost(const TaskRecord& task) {
  return task.error && task.error->code == kUnavailable;
}

// Looks at the size of the model only: prove_models() reads those that somebody has touched.
bool is_up_to_date(const TaskRecord& task) {
  if (is_active(task.status)) return false;
  if (!task.project_path) return true;
  const auto transaction = pipeline::load_publication_transaction(*task.project_path);
  if (!transaction || !*transaction) return true;
  const PublicationTransaction& published = **transaction;
  if (published.phase < PublicationPhase::kCommitted) return true;
  const auto model = platform::file_status(published.destination(*task.project_path));
  if (!model || model->size != published.output.file_size) return is_known_as_lost(task);
  return task.status == TaskStatus::kCompleted &&
         published.phase == PublicationPhase::kReconciled && names_output(task, published);
}

void change(TaskRecord& task, TaskStatus status) {
  task.status = status;
  task.updated_at = now();
  task.eta_seconds.reset();
  ++task.revision;
}

// The next run writes on in the same files.
void close_abandoned_logs(TaskRecord& task) {
  if (!task.project_path || task.runs.empty() || task.runs.back().ended_at) return;
  TaskRun& run = task.runs.back();
  if (auto journal = activity::find_abandoned_journal(*task.project_path, run.run_id))
    activity::register_run_log(run.logs, *std::move(journal));
  activity::close_run_logs(run.logs);
}

Result<> complete(TaskRecord& task, const PublicationTransaction& transaction) {
  const auto paths =
      project::build_project_paths(task.project_id.value_or(Uuid()), *task.project_path);
  auto metadata = TRY(project::read_verified_metadata(paths.root, paths.id));
  auto state = TRY(pipeline::load_pipeline_state(paths));
  const auto result = TRY(pipeline::record_publication(paths, state, metadata, transaction));
  task.result = TRY(json::to_value(result));
  change(task, TaskStatus::kCompleted);
  task.stage = PipelineStage::kCompleted;
  task.progress = task.estimated_progress = 100;
  task.error.reset();
  if (!task.runs.empty()) {
    TaskRun& run = task.runs.back();
    if (!run.ended_at) run.ended_at = result.completed_at;
    run.error.reset();
  }
  return {};
}

void lose_model(TaskRecord& task, const Error& reason) {
  change(task, TaskStatus::kInterrupted);
  task.result.reset();
  task.error = TaskError{.code = kUnavailable, .message = reason.detail(), .facts = reason.facts()};
}

Error reason_of_loss(const TaskRecord& task, const pipeline::PublishedOutput& output) {
  log::warning("tasks", "Committed publication artifact is unavailable: task {}: {}",
               task.task_id.text(), output.failure->text());
  const Error lost = Error::message(kLostModel);
  if (output.state == PublishedState::kMissing) return lost;
  return lost.with_facts(project::lost_model_error(*task.project_path / "final.ply").facts());
}

// True when the task tells of a publication now.
Result<bool> repair(TaskRecord& task) {
  if (task.project_path) {
    const auto output = TRY(pipeline::check_published_output(*task.project_path));
    if (output.state == PublishedState::kVerified) {
      TRY(complete(task, *output.transaction));
      return true;
    }
    if (output.state != PublishedState::kNone) {
      const Error reason = reason_of_loss(task, output);
      if (!is_known_as_lost(task)) lose_model(task, reason);
      return false;
    }
  }
  settle_project(task);
  return false;
}

// A full disk keeps nobody from seeing what there is. The next start finds the same to repair.
bool save_repaired(TaskStore& store) {
  const auto saved = store.save();
  if (!saved) log::warning("tasks", "Could not save repaired tasks: {}", saved.error().text());
  return saved.has_value();
}

}  // namespace

ServiceResult<> TaskService::recover() {
  if (repaired_) return {};
  std::unique_lock lock(recovery_.mutex(), std::defer_lock);
  // What is known meanwhile is true enough for a list.
  if (loaded_ && !lock.try_lock()) return {};
  if (!lock.owns_lock()) lock.lock();
  const auto recovery = recovery_.hold(std::move(lock));
  if (!loaded_) TRY(load(*recovery));
  return repair_tasks(*recovery);
}

ServiceResult<> TaskService::recover_first() {
  if (repaired_) return {};
  const auto recovery = recovery_.hold();
  if (!loaded_) TRY(load(*recovery));
  return repair_tasks(*recovery);
}

// The folder is this program's alone from now on: no task in it is running.
ServiceResult<> TaskService::load(Recovery& recovery) {
  TRY(platform::create_folders(setup_.folder));
  auto owner = platform::FileLock::take(setup_.folder / "owner.lock", platform::LockWait::kNo);
  if (!owner) {
    if (owner.error().os_error()) return std::unexpected(owner.error());
    return fail("TASK_BUSY",
                named(FailureName::kGenerationRuns,
                      Error::message(fmt::format("{} are already in use: {}", setup_.records_name,
                                                 owner.error().detail()))));
  }
  TRY(store_.load());
  store_.forget_earlier_events();
  recovery.doubtful = store_.ids_if([](const TaskRecord& task) { return !is_up_to_date(task); });
  for (const Uuid& id : recovery.doubtful)
    store_.change(id, [](TaskRecord& task) {
      if (is_active(task.status)) change(task, TaskStatus::kInterrupted);
    });
  save_repaired(store_);
  recovery.owner = *std::move(owner);
  loaded_ = true;
  for (const Uuid& id : recovery.doubtful) news_.add_change(id);
  return {};
}

// Not while another program generates: it may work in the very project of a task. Only a held lock
// says so; who can't open the lock file at all would wait for ever.
ServiceResult<> TaskService::repair_tasks(Recovery& recovery) {
  if (repaired_) return {};
  std::optional<platform::FileLock> generation;
  if (!recovery.doubtful.empty()) {
    auto lock = take_generation_lock(setup_.generation_lock);
    if (!lock && lock.error().code == "TASK_BUSY") return {};
    if (lock) {
      generation = *std::move(lock);
    } else {
      log::warning("tasks", "generation.lock: {}", lock.error().text());
    }
  }
  std::vector<Path> published;
  for (const Uuid& id : recovery.doubtful) {
    std::optional<TaskRecord> task = store_.find(id);
    if (!task) continue;
    const uint64_t revision = task->revision;
    if (task->status == TaskStatus::kInterrupted) close_abandoned_logs(*task);
    const auto told = repair(*task);
    if (!told) {
      log::warning("tasks", "Could not bring task {} up to date: {}", id.text(),
                   told.error().text());
      settle_project(*task);
    } else if (*told) {
      published.push_back(*task->project_path);
    }
    store_.change(id, [&](TaskRecord& known) {
      if (known.revision == revision) known = *std::move(task);
    });
  }
  if (save_repaired(store_)) std::ranges::for_each(published, finish_publication);
  for (const Uuid& id : std::exchange(recovery.doubtful, {})) news_.add_change(id);
  repaired_ = true;
  try {
    prover_ = std::jthread([this] { prove_models(); });
  } catch (const std::system_error& error) {  // the system gives no more threads
    log::warning("tasks", "Models are not proved: {}", error.what());
  }
  return {};
}

// Nobody waits for this: large models may have been copied to another disk since the last start.
void TaskService::prove_models() {
  const auto finished = store_.ids_if([](const TaskRecord& task) {
    return task.status == TaskStatus::kCompleted && task.project_path && !task.project_deleted;
  });
  for (const Uuid& id : finished) {
    const auto task = store_.find(id);
    if (!task || !task->project_id || closing_.cancelled()) continue;
    const auto output = pipeline::prove_published_output(*task->project_path, closing_);
    if (output && output->failure)
      (void)report_lost_models({{*task->project_id, reason_of_loss(*task, *output)}});
  }
}

ServiceResult<> TaskService::report_lost_models(const std::map<Uuid, Error>& reasons) {
  TRY(recover());
  const auto has_lost = [&](const TaskRecord& task) {
    return task.status == TaskStatus::kCompleted && !task.project_deleted && task.project_id &&
           reasons.contains(*task.project_id);
  };
  const std::vector<Uuid> tasks = store_.ids_if(has_lost);
  if (tasks.empty()) return {};
  for (const Uuid& id : tasks)
    store_.change(id, [&](TaskRecord& task) {
      if (!has_lost(task)) return;
      const Error& reason = reasons.at(*task.project_id);
      lose_model(task, reason.detail().empty() ? Error::message(kLostModel) : reason);
    });
  TRY(store_.save());
  for (const Uuid& id : tasks) news_.add_change(id);
  return {};
}

}  // namespace torvane::tasks
