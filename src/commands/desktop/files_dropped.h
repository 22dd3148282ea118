// The event "files-dropped": the user has dropped files and folders on the window.
#pragma once

#include "commands/events.h"

namespace torvane::commands {

struct FilesDropped {
  std::vector<Path> paths;
  static const json::Type& json();
};

inline constexpr Event<FilesDropped> kFilesDropped{"files-dropped"};

}  // namespace torvane::commands
