// The one way to a run's logs for pages and agents: a page at a time, redacted, with a cursor to go
// on from. A first page has the last lines of each log.
#pragma once

#include "tasks/records/task_record.h"
#include "tasks/requests/log_request.h"

namespace torvane::tasks {

struct LogEntry {
  std::string source;
  std::string text;
  bool partial_line = false;  // only a mark for a line that is longer than the page
  static const json::Type& json();
};

struct LogPage {
  Uuid task_id;
  std::optional<Uuid> run_id;
  std::vector<LogEntry> entries;
  std::optional<std::string> next_cursor;
  bool has_more = false;   // at once
  bool truncated = false;  // something was left out
  bool cursor_reset = false;
  std::optional<std::string> reset_reason;
  std::vector<std::string> available_sources;
  bool content_is_untrusted = true;
  // With a journal among the sources.
  std::optional<std::vector<activity::PipelineEvent>> activity_events;
  std::optional<bool> activity_journal_persisted;  // and nothing is missing in it
  static const json::Type& json();
};

// Reads files only. The record is a copy: the run may go on meanwhile.
ServiceResult<LogPage> read_run_logs(const TaskRecord& task, const LogRequest& request);

}  // namespace torvane::tasks
