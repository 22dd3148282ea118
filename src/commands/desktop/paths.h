// The user's files, as the system's dialogs and its file manager show them.
#pragma once

#include "commands/services.h"

namespace torvane::commands {

struct RevealFile {
  Path path;
  static const json::Type& json();
};

// Empty when the user has cancelled.
Result<std::vector<Path>> choose_paths(Services& services, const PathQuestion& question);
Result<> reveal_file(Services& services, const RevealFile& request);

}  // namespace torvane::commands
