// For tests: a disk that tells what a power cut would leave on it, and that may know no second
// names for files, like exFAT. It stands between the program and the system: where this is
// included, the two functions at the end take the place of the system's.
#pragma once

#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <map>
#include <mutex>

#include "platform/files.h"

namespace torvane::platform {

class TestDisk {
 public:
  static inline bool has_links = true;

  // Files in the folder of which less than was written could be left.
  static std::vector<std::string> unsafe_files(const Path& folder) {
    std::lock_guard lock(mutex_);
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
      const auto status = link_status(entry.path());
      if (!status || !status->is_regular()) continue;
      const auto synced = synced_.find(status->inode);
      if (synced == synced_.end() || synced->second.written != status->modified)
        names.push_back(entry.path().lexically_relative(folder));
    }
    return names;
  }
  // What the file was called when it came to the disk; empty when it didn't.
  static std::string name_when_synced(const Path& file) {
    std::lock_guard lock(mutex_);
    const auto status = link_status(file);
    return status ? synced_[status->inode].name : "";
  }

  static int sync(int descriptor) {
    const auto path = real_path(fmt::format("/proc/self/fd/{}", descriptor));
    const auto status = path ? file_status(*path) : std::unexpected(path.error());
    if (status) {
      std::lock_guard lock(mutex_);
      synced_[status->inode] = {path->filename(), status->modified};
    }
    return static_cast<int>(::syscall(SYS_fsync, descriptor));
  }
  static int link(const char* from, const char* to) {
    if (has_links) return static_cast<int>(::syscall(SYS_linkat, AT_FDCWD, from, AT_FDCWD, to, 0));
    errno = EPERM;
    return -1;
  }

 private:
  struct Synced {
    std::string name;
    Time written;
  };
  static inline std::mutex mutex_;
  static inline std::map<uint64_t, Synced> synced_;  // by their inodes
};

}  // namespace torvane::platform

extern "C" {
[[gnu::used]] inline int fsync(int descriptor) {
  return torvane::platform::TestDisk::sync(descriptor);
}
[[gnu::used]] inline int link(const char* from, const char* to) noexcept {
  return torvane::platform::TestDisk::link(from, to);
}
}
