// The log files of a run: its journal and what the engines wrote. Each is registered with the part
// of the file that is the run's own, because several runs append to one file. Whoever reads a
// registered log gets exactly that file, or none.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "base/service_error.h"
#include "json/type.h"
#include "platform/files.h"

namespace torvane::activity {

struct RegisteredLog {
  std::string source;   // the log's key among the run's logs
  Path path;            // canonical
  Path root;            // the canonical folder that holds it
  std::string file_id;  // see is_file_of()
  uint64_t start = 0;
  std::optional<uint64_t> end;     // absent while the log is being written
  bool activity = false;           // the run's journal of events
  bool activity_complete = false;  // no event is missing in the journal

  bool operator==(const RegisteredLog&) const = default;
  static const json::Type& json();
};

using RunLogs = std::map<std::string, RegisteredLog>;

// Whether File::identity() is that of the registered file, and not of a later one with its name.
bool is_file_of(const RegisteredLog& log, std::string_view identity);

// Refuses a log folder that leads out of its project, and a file that lies outside the folder.
ServiceResult<RegisteredLog> describe_log_file(const Path& logs_folder, const Path& file,
                                               uint64_t start);

// One entry for each file. The first with a name gets it as its key, later ones a longer one.
void register_run_log(RunLogs& logs, RegisteredLog log);

// Sets where the run's part ends for all logs that have no end yet.
void close_run_logs(RunLogs& logs);

// Fails when the folder or the file has been replaced or leads elsewhere now.
ServiceResult<platform::File> open_registered_log(const Path& root, const Path& path);

// The last whole lines of a file, from at most so many bytes.
Result<std::string> read_last_lines(const platform::File& file, uint64_t most_bytes);

struct LogTail {
  std::string text;
  bool truncated = false;  // the run has written more before it
};
// The last whole lines before `end`, at most so many bytes and lines. Nothing when the log can't be
// read or is another file now.
std::optional<LogTail> read_registered_log_tail(const RegisteredLog& log, uint64_t end,
                                                uint64_t bytes, size_t lines);

}  // namespace torvane::activity
