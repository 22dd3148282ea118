// The end of a project's log files, for runs that have no journal.
#pragma once

#include "base/result.h"
#include "json/type.h"

namespace torvane::commands {

struct TaskLogLine {
  std::string source;  // the file, as seen from the folder of logs
  std::string message;
  static const json::Type& json();
};

// The newest lines, oldest first and without what is private. Fails when anything in the folder of
// logs can't be read or leads elsewhere.
Result<std::vector<TaskLogLine>> read_log_tail(const Path& project_folder,
                                               const std::vector<std::string>& private_tokens);

}  // namespace torvane::commands
