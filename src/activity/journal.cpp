#include "activity/journal.h"

#include <condition_variable>

#include "base/log.h"
#include "json/json.h"
#include "json/record.h"

namespace torvane::activity {

JSON_RECORD(RunHeader, kRefuseUnknown, required("activityVersion", &RunHeader::activity_version),
            required("taskId", &RunHeader::task_id), required("runId", &RunHeader::run_id),
            nullable("projectId", &RunHeader::project_id),
            required("startedAt", &RunHeader::started_at));

JSON_RECORD(RunFooter, kRefuseUnknown, required("activityClosed", &RunFooter::activity_closed),
            required("runId", &RunFooter::run_id), required("complete", &RunFooter::complete));

struct ActivityJournal::State {
  std::mutex mutex;
  std::condition_variable changed;
  std::string waiting;  // whole lines
  size_t lines = 0;     // in it
  bool complete = true;
  bool closed = false;    // nothing more is taken
  bool finished = false;  // the writer has ended
  std::optional<RegisteredLog> registration;
};

namespace {

constexpr size_t kMostLines = 256;
constexpr size_t kLongestLine = 1 << 16;
constexpr size_t kMostBytes = 1 << 19;

std::unexpected<Error> denied() {
  return fail(Error::io(IoKind::kPermissionDenied, "the folder of logs leads out of its project"));
}

Result<Path> logs_folder(const Path& project) {
  const Path logs = TRY(platform::real_path(project)) / "logs";
  const auto status = platform::link_status(logs);
  if (status && status->kind == platform::FileKind::kLink) return denied();
  TRY(platform::create_folders(logs));
  if (!same_path(TRY(platform::real_path(logs)), logs)) return denied();
  return logs;
}

std::string file_name(const Uuid& run_id) { return fmt::format("activity-{}.log", run_id.text()); }

template <class T>
Result<std::string> line(const T& record) {
  return TRY(json::compact_text(record)) + '\n';
}

}  // namespace

ServiceResult<RegisteredLog> find_abandoned_journal(const Path& project, const Uuid& run_id) {
  const Path logs = project / "logs";
  RegisteredLog journal = TRY(describe_log_file(logs, logs / file_name(run_id), 0));
  journal.activity = true;
  return journal;
}

ActivityJournal::ActivityJournal() : state_(std::make_shared<State>()) {}

ActivityJournal::~ActivityJournal() { close(); }

void ActivityJournal::record(const PipelineEvent& event) {
  if (event.kind == EventKind::kHeartbeat || event.kind == EventKind::kRuntime) return;
  PipelineEvent kept = event;
  kept.runtime.reset();
  kept.acceleration.reset();
  const auto text = line(kept);

  std::lock_guard lock(state_->mutex);
  State& state = *state_;
  if (state.closed) return;
  if (!text || text->size() > kLongestLine || state.lines == kMostLines ||
      state.waiting.size() + text->size() > kMostBytes || state.finished) {
    state.complete = false;
    return;
  }
  state.waiting += *text;
  ++state.lines;
  state.changed.notify_all();
}

void ActivityJournal::start(const Path& project, const RunHeader& header) {
  if (writer_.joinable()) return;
  writer_ = std::jthread([state = state_, project, header] { write(*state, project, header); });
}

std::optional<RegisteredLog> ActivityJournal::registration() const {
  std::lock_guard lock(state_->mutex);
  return state_->registration;
}

std::optional<RegisteredLog> ActivityJournal::close() {
  std::unique_lock lock(state_->mutex);
  state_->closed = true;
  state_->changed.notify_all();
  if (!writer_.joinable()) return state_->registration;
  const bool finished =
      state_->changed.wait_for(lock, std::chrono::seconds(5), [&] { return state_->finished; });
  if (!finished) state_->complete = false;
  std::optional<RegisteredLog> journal = state_->registration;
  if (journal) journal->activity_complete = journal->activity_complete && state_->complete;
  lock.unlock();
  if (!finished) {
    writer_.detach();
  } else {
    writer_.join();
  }
  return journal;
}

void ActivityJournal::write(State& state, const Path& project, const RunHeader& header) {
  const auto written = [&]() -> ServiceResult<> {
    const Path logs = TRY(logs_folder(project));
    const Path path = logs / file_name(header.run_id);
    const platform::File file = TRY(platform::File::create_new(path));
    TRY(file.write(TRY(line(header))));

    RegisteredLog journal = TRY(describe_log_file(logs, path, 0));
    journal.activity = journal.activity_complete = true;

    std::unique_lock lock(state.mutex);
    state.registration = journal;
    while (true) {
      state.changed.wait(lock, [&] { return state.lines > 0 || state.closed; });
      if (state.lines == 0) break;
      const std::string lines = std::exchange(state.waiting, {});
      state.lines = 0;
      lock.unlock();
      TRY(file.write(lines));
      lock.lock();
    }
    const bool complete = state.complete;
    lock.unlock();
    TRY(file.write(TRY(line(RunFooter{.run_id = header.run_id, .complete = complete}))));
    TRY(file.sync());
    journal.end = TRY(file.status()).size;
    lock.lock();
    journal.activity_complete = complete;
    state.registration = journal;
    return {};
  }();
  if (!written)
    log::warning("tasks::activity", "Could not retain task activity log: {}",
                 written.error().text());
  std::lock_guard lock(state.mutex);
  if (!written) state.complete = false;
  state.finished = true;
  state.changed.notify_all();
}

}  // namespace torvane::activity
