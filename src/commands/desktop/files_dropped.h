// The event "files-dropped": the user has dropped files and folders on the window. Splat models
// come as selections for an import, which takes no paths.
#pragma once

#include "commands/imports/gaussian_import.h"

namespace torvane::commands {

struct FilesDropped {
  std::vector<Path> paths;
  std::vector<ImportSelection> models;
  static const json::Type& json();
};

inline constexpr Event<FilesDropped> kFilesDropped{"files-dropped"};

FilesDropped sort_dropped_files(Services& services, std::vector<Path> paths);

}  // namespace torvane::commands
