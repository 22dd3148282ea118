#include "tasks/logs/log_reader.h"

#include "activity/journal.h"
#include "activity/latest_events.h"
#include "activity/redaction.h"
#include "base/text.h"
#include "json/json.h"
#include "tasks/logs/cursor.h"
#include "tasks/logs/log_window.h"
#include "tasks/records/task_order.h"

namespace torvane::tasks {

JSON_RECORD(LogEntry, required("source", &LogEntry::source), required("text", &LogEntry::text),
            required("partial_line", &LogEntry::partial_line));

JSON_RECORD(LogPage, required("task_id", &LogPage::task_id), nullable("run_id", &LogPage::run_id),
            required("entries", &LogPage::entries), nullable("next_cursor", &LogPage::next_cursor),
            required("has_more", &LogPage::has_more), required("truncated", &LogPage::truncated),
            required("cursor_reset", &LogPage::cursor_reset),
            nullable("reset_reason", &LogPage::reset_reason),
            required("available_sources", &LogPage::available_sources),
            required("content_is_untrusted", &LogPage::content_is_untrusted),
            optional("activity_events", &LogPage::activity_events),
            optional("activity_journal_persisted", &LogPage::activity_journal_persisted));

namespace {

using activity::RegisteredLog;

constexpr uint64_t kMostBytes = 131'072, kUsualBytes = 32'768;
constexpr uint64_t kMostLines = 500, kUsualLines = 100;
constexpr size_t kMostSources = 32;
constexpr size_t kFooterBytes = 4096;
constexpr std::string_view kHiddenLine = "[REDACTED_PARTIAL_LINE]";

// A log that is open, and what stands in it.
struct OpenLog {
  const RegisteredLog& log;
  platform::File file;
  std::string identity;
  uint64_t readable = 0;  // its length, as far as it is the run's

  bool is_registered() const { return activity::is_file_of(log, identity); }
};

class PageReader {
 public:
  PageReader(const TaskRecord& task, const TaskRun& run, const LogRequest& request)
      : run_(run),
        live_(is_active(task.status) && task.run_id == run.run_id),
        bytes_(request.max_bytes.value_or(kUsualBytes)),
        lines_(request.cursor ? kMostLines : request.tail_lines.value_or(kUsualLines)),
        tokens_(activity::collect_private_tokens({task.input_path, task.projects_root})) {
    page_.task_id = task.task_id;
    page_.run_id = run.run_id;
    for (const auto& [source, log] : run.logs) page_.available_sources.push_back(source);
  }

  ServiceResult<LogPage> read(const LogRequest& request);

 private:
  struct Start {
    uint64_t offset = 0;
    bool tail = true;    // the last lines, not the next ones
    bool reset = false;  // the file isn't the one that was read before
    LogPosition before;  // where an earlier page has stopped
  };

  ServiceResult<std::vector<std::string>> select(const LogRequest& request) const;
  ServiceResult<> read_source(const std::string& source, const RegisteredLog& log);
  ServiceResult<std::optional<OpenLog>> open(const RegisteredLog& log);
  ServiceResult<Start> starting_point(const std::string& source, const OpenLog& open);
  ServiceResult<bool> is_closed(const OpenLog& open) const;
  bool has_turn(const LogWindow& window, const Start& start, const OpenLog& open) const;
  void show(const std::string& source, const RegisteredLog& log, const LogWindow& window,
            const Start& start);
  ServiceResult<> keep_position(const std::string& source, const OpenLog& open, const Start& start,
                                const LogWindow& window);
  std::string shown_text(const LogWindow& window, bool inside_line, bool journal);
  std::string shown_events(std::string_view text);

  void reset(const char* reason) {
    page_.cursor_reset = true;
    page_.reset_reason = reason;
  }
  void journal_is_incomplete(const RegisteredLog& log) {
    if (log.activity) page_.activity_journal_persisted = false;
  }
  void defer() { page_.has_more = page_.truncated = true; }

  const TaskRun& run_;
  const bool live_;  // the files may still grow
  uint64_t bytes_;   // that are left for the page
  size_t lines_;
  bool first_ = true;  // no source has taken anything yet
  const std::vector<std::string> tokens_;
  LogCursor cursor_;
  LogPage page_;
};

ServiceResult<std::vector<std::string>> PageReader::select(const LogRequest& request) const {
  std::vector<std::string> sources = request.sources.value_or(page_.available_sources);
  std::ranges::sort(sources);
  sources.erase(std::ranges::unique(sources).begin(), sources.end());
  size_t others = 0;  // than journals
  bool all_known = true;
  for (const std::string& source : sources) {
    const auto log = run_.logs.find(source);
    all_known &= log != run_.logs.end();
    others += log == run_.logs.end() || !log->second.activity;
  }
  if (!all_known || others > kMostSources)
    return fail("INVALID_LOG_SOURCE", "只能读取该执行已登记的日志来源");
  return sources;
}

ServiceResult<LogPage> PageReader::read(const LogRequest& request) {
  std::vector<std::string> sources = TRY(select(request));
  const LogSelection selection = {.task_id = page_.task_id,
                                  .run_id = run_.run_id,
                                  .sources = std::move(sources),
                                  .all_sources = !request.sources};
  cursor_ = {.task_id = selection.task_id,
             .run_id = selection.run_id,
             .all_sources = selection.all_sources};
  if (request.cursor) {
    cursor_ = TRY(verify_cursor(*request.cursor));
    TRY(check_cursor_binding(cursor_, selection));
  }
  cursor_.sources = selection.sources;
  for (const std::string& source : selection.sources)
    TRY(read_source(source, run_.logs.at(source)));
  page_.next_cursor = TRY(sign_cursor(cursor_));
  return std::move(page_);
}

// Nothing where the log is gone.
ServiceResult<std::optional<OpenLog>> PageReader::open(const RegisteredLog& log) {
  auto file = activity::open_registered_log(log.root, log.path);
  if (!file) {
    if (platform::file_status(log.path)) return std::unexpected(file.error());
    reset("log_missing");
    journal_is_incomplete(log);
    return std::nullopt;
  }
  std::string identity = TRY(file->identity());
  const uint64_t size = TRY(file->status()).size;
  return OpenLog{log, *std::move(file), std::move(identity),
                 std::min(size, log.end.value_or(size))};
}

ServiceResult<PageReader::Start> PageReader::starting_point(const std::string& source,
                                                            const OpenLog& open) {
  const auto stored = cursor_.files.find(source);
  if (stored == cursor_.files.end()) {
    if (open.is_registered() && open.readable >= open.log.start)
      return Start{.offset = open.log.start};
    reset("log_rotated_or_truncated");
    return Start{.reset = true};
  }
  const LogPosition& before = stored->second;
  const uint64_t least = before.rebased ? 0 : std::min(open.log.start, open.readable);
  if (before.identity == open.identity && before.offset <= open.readable &&
      before.offset >= least && TRY(position_anchor(open.file, before.offset)) == before.anchor)
    return Start{.offset = before.offset, .tail = false, .before = before};
  reset("log_rotated_or_truncated");
  return Start{.reset = true};
}

// The journal ends with the footer of its run.
ServiceResult<bool> PageReader::is_closed(const OpenLog& open) const {
  const uint64_t begin = open.readable - std::min<uint64_t>(open.readable, kFooterBytes);
  std::string end(open.readable - begin, '\0');
  end.resize(TRY(open.file.read_at(begin, end)));
  end = to_utf8(end);
  std::string_view last;
  for (const std::string_view line : lines(end))
    if (!trim(line).empty()) last = line;
  const auto footer = json::read<activity::RunFooter>(last);
  return footer && footer->run_id == run_.run_id && footer->activity_closed && footer->complete;
}

// Whether the source gets a place in this page. The first one always does; what would be shown only
// in part may have a page of its own later.
bool PageReader::has_turn(const LogWindow& window, const Start& start, const OpenLog& open) const {
  using enum LogWindow::Kind;
  if (first_ || start.offset == open.readable) return true;
  const bool has_room = open.readable - start.offset < bytes_;
  switch (window.kind) {
    case kNothing:
    case kNoRoom:
      return false;
    case kPartOfLine:
    case kLongLine:
      return has_room;
    case kLines:
      return has_room || start.tail || !window.ends_inside_line() || window.end() >= open.readable;
  }
  return false;
}

ServiceResult<> PageReader::read_source(const std::string& source, const RegisteredLog& log) {
  if (log.activity) {
    if (!page_.activity_events) page_.activity_events.emplace();
    page_.activity_journal_persisted =
        page_.activity_journal_persisted.value_or(true) && log.activity_complete;
  }
  const auto open = TRY(this->open(log));
  if (!open) return {};
  if (log.activity && !live_ && !TRY(is_closed(*open))) journal_is_incomplete(log);

  const Start start = TRY(starting_point(source, *open));
  if (start.reset || !open->is_registered()) {
    journal_is_incomplete(log);
    if (!live_) {
      reset("historical_log_replaced");
      return {};
    }
  }
  if (bytes_ == 0 || lines_ == 0) {
    if (start.offset < open->readable) defer();
    return {};
  }

  const LogWindow window = TRY(read_window(open->file, {.from = start.offset,
                                                        .readable = open->readable,
                                                        .tail = start.tail,
                                                        .live = live_,
                                                        .bytes = bytes_,
                                                        .lines = lines_}));
  page_.truncated |= window.truncated;
  if (!has_turn(window, start, *open)) {
    defer();
    journal_is_incomplete(log);
    return {};
  }
  if (window.kind == LogWindow::Kind::kNoRoom)
    return fail("LOG_WINDOW_TOO_SMALL", "max_bytes 不足以读取完整 UTF-8 字符，请增大读取窗口");
  if (window.kind != LogWindow::Kind::kNothing) {
    show(source, log, window, start);
    page_.truncated |= window.end() < open->readable;
    page_.has_more |= window.more;
  }
  return keep_position(source, *open, start, window);
}

// Gives the window a place in the page, of which that takes a part.
void PageReader::show(const std::string& source, const RegisteredLog& log, const LogWindow& window,
                      const Start& start) {
  page_.entries.push_back({.source = source,
                           .text = shown_text(window, start.before.inside_line, log.activity),
                           .partial_line = window.kind == LogWindow::Kind::kLongLine});
  first_ = false;
  bytes_ -= window.text.size();
  const size_t taken = std::ranges::count(window.text, '\n') + window.ends_inside_line();
  lines_ -= std::min(lines_, taken);
}

ServiceResult<> PageReader::keep_position(const std::string& source, const OpenLog& open,
                                          const Start& start, const LogWindow& window) {
  std::string anchor = TRY(position_anchor(open.file, window.end()));
  cursor_.files[source] = {
      .identity = open.identity,
      .offset = window.end(),
      .anchor = std::move(anchor),
      .rebased = start.reset || start.before.rebased,
      .inside_line = window.text.empty() ? start.before.inside_line : window.ends_inside_line()};
  return {};
}

std::string PageReader::shown_text(const LogWindow& window, bool inside_line, bool journal) {
  std::string text = to_utf8(window.text);
  if (window.kind == LogWindow::Kind::kPartOfLine || window.kind == LogWindow::Kind::kLongLine) {
    text = kHiddenLine;
  } else if (inside_line) {
    // Its beginning was in an earlier page.
    const size_t next = text.find('\n');
    text =
        fmt::format("{}\n{}", kHiddenLine, next == std::string::npos ? "" : text.substr(next + 1));
  }
  std::string shown = journal ? shown_events(text) : activity::redact_log_text(text, tokens_);
  if (shown.ends_with('\n')) shown.pop_back();
  if (text.ends_with('\n')) shown += '\n';
  return shown;
}

// The sentences of a journal's events. They themselves go into the page, too.
std::string PageReader::shown_events(std::string_view text) {
  const auto is_own = [&](const auto& record) { return record.run_id == run_.run_id; };
  std::string shown;
  for (const std::string_view line : lines(text)) {
    if (line.empty()) continue;
    if (const auto header = json::read<activity::RunHeader>(line)) {
      if (!is_own(*header) || header->task_id != page_.task_id || header->activity_version != 1)
        page_.activity_journal_persisted = false;
    } else if (const auto footer = json::read<activity::RunFooter>(line)) {
      if (!is_own(*footer) || !footer->activity_closed || !footer->complete)
        page_.activity_journal_persisted = false;
    } else if (auto event = json::read<activity::PipelineEvent>(line);
               event && is_own(*event) && event->task_id == page_.task_id &&
               event->kind != activity::EventKind::kHeartbeat &&
               event->kind != activity::EventKind::kRuntime) {
      activity::sanitize_activity_event(*event, tokens_);
      shown += event->message + '\n';
      page_.activity_events->push_back(*std::move(event));
    } else {
      page_.activity_journal_persisted = false;
      page_.truncated = true;
    }
  }
  return shown;
}

bool in_range(const std::optional<uint64_t>& value, uint64_t most) {
  return !value || (*value >= 1 && *value <= most);
}

}  // namespace

ServiceResult<LogPage> read_run_logs(const TaskRecord& task, const LogRequest& request) {
  if (task.task_id != request.task_id) return fail("LOG_ACCESS_DENIED", "日志不属于该任务");
  if (!in_range(request.max_bytes, kMostBytes) || !in_range(request.tail_lines, kMostLines))
    return fail("INVALID_ARGUMENT", "max_bytes 必须为 1–131072；tail_lines 必须为 1–500");
  const std::optional<Uuid> run_id = request.run_id ? request.run_id : task.run_id;
  if (!run_id) return LogPage{.task_id = task.task_id};
  const auto run = std::ranges::find(task.runs, *run_id, &TaskRun::run_id);
  if (run == task.runs.end()) return fail("RUN_NOT_FOUND", "任务不存在该执行实例");
  return PageReader(task, *run, request).read(request);
}

}  // namespace torvane::tasks
