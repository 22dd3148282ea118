#include "activity/latest_events.h"

#include "activity/journal.h"
#include "activity/redaction.h"
#include "base/text.h"
#include "json/json.h"

namespace torvane::activity {
namespace {

constexpr size_t kMostEntries = 4096;
constexpr size_t kLongestHeader = 4096;
constexpr uint64_t kMostBytes = 262'144;
constexpr size_t kMostEvents = 500;

struct Journal {
  RunHeader header;
  Path path;
};

std::unexpected<ServiceError> denied() { return fail("LOG_ACCESS_DENIED", "日志文件不属于该任务"); }

// The canonical folder of logs; nothing where there is none.
ServiceResult<std::optional<Path>> logs_folder(const Path& project_folder) {
  const Path project = TRY(platform::real_path(project_folder));
  const Path logs = project / "logs";
  const auto status = platform::link_status(logs);
  if (!status && status.error().is_not_found()) return std::nullopt;
  if (!status) return std::unexpected(status.error());
  if (status->kind == platform::FileKind::kLink || !same_path(TRY(platform::real_path(logs)), logs))
    return denied();
  return logs;
}

// The header of a journal that the query asks for.
ServiceResult<std::optional<RunHeader>> read_header(const platform::File& file,
                                                    const std::string& name,
                                                    const JournalQuery& query) {
  std::string begin(kLongestHeader + 1, '\0');
  begin.resize(TRY(file.read_at(0, begin)));
  const size_t end = begin.find('\n');
  if (end >= kLongestHeader) return std::nullopt;
  begin.resize(end);
  if (!is_utf8(begin))
    return std::unexpected(Error::io(IoKind::kInvalidData, "stream did not contain valid UTF-8"));
  auto header = json::read<RunHeader>(begin);
  if (!header || header->activity_version != 1 || header->project_id != query.project_id ||
      (query.task_id && header->task_id != *query.task_id) ||
      (query.run_id && header->run_id != *query.run_id) ||
      name != "activity-" + header->run_id.text() + ".log")
    return std::nullopt;
  return *std::move(header);
}

// The newest journal of the query. `any` tells whether there are journals at all.
ServiceResult<std::optional<Journal>> find_journal(const Path& logs, const JournalQuery& query,
                                                   bool& any) {
  const auto names = TRY(platform::list_folder(logs));
  if (names.size() > kMostEntries) return fail("INVALID_LOG_SOURCE", "日志来源名称过长");
  std::optional<Journal> newest;
  bool ambiguous = false;
  for (const std::string& name : names) {
    if (!name.starts_with("activity-") || !name.ends_with(".log")) continue;
    const Path path = logs / name;
    const auto status = TRY(platform::link_status(path));
    if (status.kind == platform::FileKind::kLink) return denied();
    any = true;
    if (status.is_folder()) continue;
    const auto header = TRY(read_header(TRY(open_registered_log(logs, path)), name, query));
    if (!header || (newest && header->started_at < newest->header.started_at)) continue;
    ambiguous = newest && header->started_at == newest->header.started_at;
    newest = Journal{*header, path};
  }
  if (ambiguous) return std::nullopt;
  return newest;
}

LatestActivityEvents read_events(const std::string& text, const RunHeader& run,
                                 const std::vector<std::string>& private_tokens) {
  LatestActivityEvents latest;
  bool valid = true, closed = false;
  uint64_t sequence = 0;
  for (const std::string_view line : lines(text)) {
    if (line.empty() || json::read<RunHeader>(line)) continue;
    if (const auto footer = json::read<RunFooter>(line)) {
      closed = footer->run_id == run.run_id && footer->activity_closed && footer->complete;
      continue;
    }
    auto event = json::read<PipelineEvent>(line);
    if (!event || event->task_id != run.task_id || event->run_id != run.run_id ||
        event->sequence <= sequence || event->kind == EventKind::kHeartbeat ||
        event->kind == EventKind::kRuntime) {
      valid = false;
      continue;
    }
    sequence = event->sequence;
    sanitize_activity_event(*event, private_tokens);
    latest.events.push_back(*std::move(event));
  }
  if (latest.events.size() > kMostEvents)
    latest.events.erase(latest.events.begin(), latest.events.end() - kMostEvents);
  latest.journal_persisted = closed && valid;
  return latest;
}

}  // namespace

ServiceResult<std::optional<LatestActivityEvents>> load_latest_activity_events(
    const JournalQuery& query) {
  const auto logs = TRY(logs_folder(query.project_folder));
  if (!logs) return std::nullopt;
  bool any = false;
  const auto journal = TRY(find_journal(*logs, query, any));
  if (!journal) return any ? std::optional(LatestActivityEvents()) : std::nullopt;
  const std::string text =
      TRY(read_last_lines(TRY(open_registered_log(*logs, journal->path)), kMostBytes));
  return read_events(text, journal->header, collect_private_tokens(query.private_paths));
}

void sanitize_activity_event(PipelineEvent& event, const std::vector<std::string>& private_tokens) {
  event.message = redact_log_text(event.message, private_tokens);
  if (event.operation && event.operation->source_id)
    event.operation->source_id = redact_log_text(*event.operation->source_id, private_tokens);
  event.runtime.reset();
  event.acceleration.reset();
}

}  // namespace torvane::activity
