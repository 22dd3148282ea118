// What only a desktop can do, as functions that a test replaces. Each may wait for the user, and is
// called from any thread.
#pragma once

#include <functional>

#include "base/result.h"
#include "json/type.h"

namespace torvane::commands {

enum class PathKind { kFile, kFiles, kFolder, kNewFile };
ENUM_NAMES(PathKind, "file", "files", "folder", "newFile");

struct FileType {
  std::string name;                     // "Videos"
  std::vector<std::string> extensions;  // "mp4", whatever their case
  static const json::Type& json();
};

struct PathQuestion {
  PathKind kind = PathKind::kFiles;
  std::optional<std::string> title;
  std::optional<std::string> suggested_name;  // kNewFile
  std::optional<Path> begins_in;              // else where the user was last
  std::vector<FileType> types;
  static const json::Type& json();
};

struct Desktop {
  // In the file manager.
  std::function<Result<>(const Path& folder)> open_folder;
  std::function<Result<>(const Path& file)> reveal_file;
  // Empty when the user has cancelled.
  std::function<Result<std::vector<Path>>(const PathQuestion&)> choose_paths;
};

}  // namespace torvane::commands
