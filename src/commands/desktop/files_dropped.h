// Files that the user brings to the window.
#pragma once

#include "commands/imports/gaussian_import.h"

namespace torvane::commands {

// The event "files-dropped": the user has dropped files and folders on the window. Splat models
// come as selections for an import, which takes no paths.
struct FilesDropped {
  std::vector<Path> paths;
  std::vector<ImportSelection> models;
  std::vector<ImportSelection> paths_as_models;  // each path again: a folder may hold models
  bool others = false;                           // there was also what is no file here
  static const json::Type& json();
};

inline constexpr Event<FilesDropped> kFilesDropped{"files-dropped"};

// The event "files-dragged": the user holds files over the window, or no longer does.
struct FilesDragged {
  bool are_here = false;
  static const json::Type& json();
};

inline constexpr Event<FilesDragged> kFilesDragged{"files-dragged"};

FilesDropped sort_dropped_files(Services& services, std::vector<Path> paths, bool others);

}  // namespace torvane::commands
