// Folders that an earlier run has left and that must not be used again: they are kept, but out of
// the way.
#pragma once

#include "pipeline/recovery/preparation_log.h"

namespace torvane::pipeline {

// Moves what the state names for the archive from work/ to a new folder in work/cache-archive, one
// after another. The state is saved after each, so that an interrupted archive goes on.
Result<> archive_retry_caches(Run& run, PreparationLog& log);

// What the log tells of a folder or file.
struct RetryCacheEntryInfo {
  std::string file_type;  // "file", "directory" or "symlink"
  uint64_t length = 0;
  bool readonly = false;
  uint32_t windows_attributes = 0;  // the same in the words of that system

  static const json::Type& json();
};

// One look at a folder, one attempt to move it, or one wait before the next.
struct RetryArchiveIo {
  std::string operation, path_role, outcome;
  uint32_t attempt = 1;
  uint64_t elapsed_ms = 0;
  std::optional<uint64_t> wait_ms;
  std::optional<IoKind> error_kind;
  std::optional<int32_t> os_error;
  std::optional<RetryCacheEntryInfo> source, destination;

  static const json::Type& json();
};
using ArchiveObserver = std::function<void(const RetryArchiveIo&)>;

// Tries again for half a second while another program holds something in the folder.
Result<> move_to_archive(const Path& from, const Path& to, const CancelToken& cancel,
                         const ArchiveObserver& observer,
                         const std::function<Result<>(const Path&, const Path&)>& move);

}  // namespace torvane::pipeline
