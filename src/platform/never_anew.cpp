#include "platform/never_anew.h"

#include <mutex>
#include <set>

namespace torvane::platform {
namespace {

std::mutex mutex;
std::multiset<Path> folders;

}  // namespace

NeverAnew::NeverAnew(Path folder) : folder_(std::move(folder)) {
  std::lock_guard lock(mutex);
  folders.insert(folder_);
}

NeverAnew::~NeverAnew() {
  std::lock_guard lock(mutex);
  folders.erase(folders.find(folder_));
}

bool NeverAnew::holds_for(const Path& folder) {
  std::lock_guard lock(mutex);
  return folders.contains(folder);
}

}  // namespace torvane::platform
