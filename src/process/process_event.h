// What an engine run tells while it goes on.
#pragma once

#include <functional>
#include <string>
#include <variant>

#include "base/engine_failure.h"
#include "base/paths.h"
#include "platform/child_process.h"
#include "process/resources.h"

namespace torvane::process {

// The log's length before this run's section, and after it: several runs append to one file.
struct LogOpened {
  Path path;
  uint64_t start;
};
struct LogClosed {
  Path path;
  ProcessTermination termination;
  uint64_t end;
  bool success;
};
struct Exited {
  Path executable;
  std::optional<int32_t> exit_code;
};
struct Started {
  uint32_t process_id;
};
// Without white space at its ends and without colours; empty lines come too.
struct OutputLine {
  std::string line;
  platform::Stream stream;
};
struct Heartbeat {
  uint64_t elapsed_ms;
};

using ProcessEvent =
    std::variant<LogOpened, LogClosed, Exited, Started, OutputLine, Heartbeat, ProcessResources>;
// Called from the run's thread and, for resources, from another; it must not block.
using ProcessObserver = std::function<void(const ProcessEvent&)>;

}  // namespace torvane::process
