// Which files of the user's the pages may load: those that a command has made ready for them, and
// only as long as they are.
#pragma once

#include <mutex>
#include <set>

#include "base/paths.h"

namespace torvane::commands {

class AssetScope {
 public:
  void allow(const Path& file) {
    std::lock_guard lock(mutex_);
    files_.insert(file);
  }
  void forbid(const Path& file) {
    std::lock_guard lock(mutex_);
    files_.erase(file);
  }
  bool allows(const Path& file) const {
    std::lock_guard lock(mutex_);
    return files_.contains(file);
  }

 private:
  mutable std::mutex mutex_;
  std::set<Path> files_;
};

}  // namespace torvane::commands
