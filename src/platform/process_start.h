// How every other program is started. It gets none of our files but those that are meant for it,
// and our way with signals is not its own.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "base/paths.h"
#include "base/result.h"

namespace torvane::platform {

struct ProcessStart {
  Path program;
  std::vector<std::string> arguments;                   // without the program's own name
  std::optional<std::vector<std::string>> environment;  // "NAME=value"; ours when absent
  std::array<int, 3> streams = {-1, -1, -1};  // descriptors for input, output and errors; -1: none
  Path folder;                                // ours when it is empty
  bool own_session = false;                   // else only a process group of its own
};
// Gives the process's id.
Result<int> start_process(const ProcessStart& start);

}  // namespace torvane::platform
