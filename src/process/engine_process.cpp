#include "process/engine_process.h"

#include "base/log.h"
#include "base/text.h"
#include "platform/temporary_folder.h"

namespace torvane::process {
namespace {

using Clock = std::chrono::steady_clock;
using platform::Stream;

// A line that grows beyond this is taken in pieces.
constexpr size_t kLongestLine = 1 << 20;

// A run's section in its log file. Bytes of the two streams don't mix inside a line, unless it is
// very long or the last one has no end. A log that can no longer be written, on a full disk for
// one, doesn't end the run: hours of training may be in it.
class RunLog {
 public:
  static Result<RunLog> open(const EngineProcessRequest& request) {
    const Path& path = *request.log_path;
    RunLog log(path, TRY(open_engine_log(path)));
    log.start_ = TRY(log.file_.status()).size;
    TRY(log.file_.write(fmt::format("{}{}\narguments:\n  {}\n", kSectionStart,
                                    shown(request.executable),
                                    to_utf8(join(request.arguments, "\n  ")))));
    return log;
  }

  void add(Stream stream, std::string_view bytes) {
    std::string& begun = begun_[static_cast<size_t>(stream)];
    const size_t end = bytes.rfind('\n') + 1;
    if (end != 0) {
      if (!begun.empty()) write(std::exchange(begun, {}));
      write(bytes.substr(0, end));
    }
    begun += bytes.substr(end);
    if (begun.size() > kLongestLine) write(std::exchange(begun, {}));
  }

  // The length of the file after the section, or nothing when it is not complete.
  std::optional<uint64_t> close(const ProcessTermination& termination, int64_t elapsed_ms) {
    for (const std::string& begun : begun_) write(begun);
    write(fmt::format("{}\nelapsed_ms: {}\n\n", termination.text(), elapsed_ms));
    const auto status = file_.status();
    if (failed_ || !status) return std::nullopt;
    return status->size;
  }

  // The end of a run that we ended ourselves. What the engine wrote last may tell why it hung.
  void close_early(const Error& reason, int64_t elapsed_ms) {
    for (const std::string& begun : begun_)
      if (!begun.empty()) write(begun + '\n');
    const std::string why = reason.is_cancelled() ? "cancelled" : reason.detail();
    if (const auto noted = file_.write(fmt::format("{} after {} ms\n\n", why, elapsed_ms)); !noted)
      log::warning("process", "Could not append the cancellation note: {}", noted.error().detail());
  }

  const Path& path() const { return path_; }
  uint64_t start() const { return start_; }

 private:
  RunLog(Path path, platform::File file) : path_(std::move(path)), file_(std::move(file)) {}

  void write(std::string_view bytes) {
    if (failed_) return;
    const auto written = file_.write(bytes);
    if (written) return;
    failed_ = true;
    log::warning("process", "Could not write {}: {}", shown(path_), written.error().detail());
  }

  Path path_;
  platform::File file_;
  uint64_t start_ = 0;
  std::string begun_[2];  // lines that are not complete yet
  bool failed_ = false;
};

// What is kept of one stream.
class Capture {
 public:
  // The first bytes where there is a limit for them, else the last ones.
  Capture(std::optional<size_t> tail_limit, std::optional<size_t> head_limit)
      : tail_limit_(head_limit ? std::nullopt : tail_limit), head_limit_(head_limit) {}

  void add(std::string_view bytes) {
    total_ += bytes.size();
    if (head_limit_) {
      kept_ += bytes.substr(0, *head_limit_ - std::min(*head_limit_, kept_.size()));
    } else if (!tail_limit_) {
      kept_ += bytes;
    } else {
      kept_ += bytes.substr(bytes.size() - std::min(bytes.size(), *tail_limit_));
      // Shortened now and then, so that a flood is not copied again for every piece.
      if (kept_.size() > 2 * *tail_limit_ + 4096) shorten();
    }
  }
  std::string take() {
    if (tail_limit_) shorten();
    return to_utf8(kept_);
  }
  uint64_t total() const { return total_; }

 private:
  void shorten() { kept_.erase(0, kept_.size() - std::min(kept_.size(), *tail_limit_)); }

  std::optional<size_t> tail_limit_, head_limit_;
  std::string kept_;
  uint64_t total_ = 0;
};

// Cuts a stream into lines and reports them.
class LineReporter {
 public:
  LineReporter(const ProcessObserver& observer, Stream stream)
      : observer_(observer), stream_(stream) {}

  void add(std::string_view bytes) {
    for (size_t end; (end = bytes.find('\n')) != std::string_view::npos;) {
      if (begun_.empty()) {
        report(bytes.substr(0, end));
      } else {
        begun_ += bytes.substr(0, end);
        report(std::exchange(begun_, {}));
      }
      bytes.remove_prefix(end + 1);
    }
    begun_ += bytes;
    if (begun_.size() > kLongestLine) finish();
  }
  void finish() {
    if (!begun_.empty()) report(std::exchange(begun_, {}));
  }

 private:
  void report(std::string_view line) {
    std::string plain;
    if (line.contains('\x1b')) line = plain = without_colours(line);
    observer_(OutputLine{to_utf8(trim(line)), stream_});
  }

  const ProcessObserver& observer_;
  const Stream stream_;
  std::string begun_;
};

struct Counted {
  std::atomic<int>& count;
  explicit Counted(std::atomic<int>& c) : count(c) { ++count; }
  ~Counted() { --count; }
};

}  // namespace

std::string process_output_tail(const EngineProcessOutput& output) {
  const std::string errors = without_colours(output.standard_error);
  const std::string text = trim(errors).empty() ? without_colours(output.standard_output) : errors;
  return std::string(last_characters(trim(text), 4096));
}

Result<platform::File> open_engine_log(const Path& path) {
  if (const Path folder = path.parent_path(); !folder.empty() && !platform::is_folder(folder))
    TRY(platform::create_new_folder(folder));
  return platform::File::append(path);
}

Result<EngineProcessOutput> run_engine_process(const EngineProcessRequest& request,
                                               RunContext& run) {
  const CancelToken& cancel = request.cancel ? *request.cancel : run.cancel;
  TRY(cancel.check());
  const Counted counted(run.active_processes);
  if (!platform::is_file(request.executable))
    return fail(Error::of(Error::Kind::kEngineMissing, shown(request.executable))
                    .about(request.executable));

  const auto start = Clock::now();
  const auto elapsed_ms = [&] { return milliseconds_since(start); };
  const auto tell = [&](const ProcessEvent& event) {
    if (request.observer) request.observer(event);
  };
  const auto tell_all = [&](const ProcessEvent& event) {
    if (run.events) run.events(event);
    tell(event);
  };

  std::optional<RunLog> log;
  if (request.log_path) log = TRY(RunLog::open(request));

  Capture captures[2] = {{request.output_tail_limit, request.structured_stdout_limit},
                         {request.output_tail_limit, {}}};
  LineReporter reporters[2] = {{request.observer, Stream::kOutput},
                               {request.observer, Stream::kErrors}};
  std::optional<ResourceSampler> sampler;

  platform::ChildObserver observer;
  observer.output = [&](Stream stream, std::string_view bytes) {
    const auto index = static_cast<size_t>(stream);
    captures[index].add(bytes);
    if (log) log->add(stream, bytes);
    const bool structured = stream == Stream::kOutput && request.structured_stdout_limit;
    if (request.observer && !structured) reporters[index].add(bytes);
  };
  observer.started = [&](int process_id) {
    tell(Started{static_cast<uint32_t>(process_id)});
    if (log) tell_all(LogOpened{log->path(), log->start()});
    if (request.measure_resources)
      sampler.emplace(process_id, [&](const ProcessResources& sample) { tell(sample); });
  };
  if (request.observer) {
    observer.second_passed = [&] { tell(Heartbeat{static_cast<uint64_t>(elapsed_ms())}); };
  }

  // What an engine leaves among the temporary files ends with it. COLMAP writes a log there at
  // every start, with the names of the user's files.
  const platform::TemporaryFolder temporary;
  auto environment = request.environment;
  environment.emplace_back("TMPDIR", temporary.path().native());

  const auto ended = platform::run_child({.executable = request.executable,
                                          .arguments = request.arguments,
                                          .environment = environment,
                                          .working_directory = request.working_directory,
                                          .time_limit = request.time_limit},
                                         cancel, observer);
  sampler.reset();
  if (!ended) {
    if (log) log->close_early(ended.error(), elapsed_ms());
    // Only a program that could not be started has a number of the system and no process.
    if (ended.error().os_error())
      return fail(Error::engine_start(shown(request.executable), ended.error().detail())
                      .about(request.executable));
    if (ended.error().io_kind() == IoKind::kTimedOut)
      return fail(Error::engine_timeout(shown(request.executable), *request.time_limit));
    return fail(ended.error());
  }

  if (request.observer)
    for (LineReporter& reporter : reporters) reporter.finish();
  const Exited exited{request.executable, ended->exit_code};
  if (run.events) run.events(exited);
  if (log) {
    if (const auto end = log->close(*ended, elapsed_ms()))
      tell(LogClosed{log->path(), *ended, *end, ended->success()});
  }
  tell(exited);

  if (const auto limit = request.structured_stdout_limit;
      limit && ended->success() && captures[0].total() > *limit) {
    return fail(
        fmt::format("Structured stdout capture limit exceeded: stdout_bytes={}; limit_bytes={}; "
                    "stdout_truncated=true; {}",
                    captures[0].total(), *limit, ended->text()));
  }
  return EngineProcessOutput{captures[0].take(), captures[1].take(), *ended};
}

}  // namespace torvane::process
