#include "platform/file_lock.h"

#include <fcntl.h>
#include <sys/file.h>

#include <cerrno>

#include "base/log.h"

namespace torvane::platform {

Result<FileLock> FileLock::take(const Path& path, LockWait wait) {
  const int descriptor = ::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
  if (descriptor == -1) return fail(Error::io(errno, path));
  FileLock lock{Descriptor(descriptor)};
  int result;
  do {
    result = ::flock(descriptor, LOCK_EX | (wait == LockWait::kNo ? LOCK_NB : 0));
  } while (result == -1 && errno == EINTR);
  if (result == 0) return lock;
  if (errno == EWOULDBLOCK) {
    return fail(Error::io(IoKind::kWouldBlock,
                          "lock acquisition failed because the operation would block"));
  }
  if (errno == ENOLCK || errno == EOPNOTSUPP) {
    static std::atomic<bool> logged = false;
    if (!logged.exchange(true))
      log::warning("platform", "{} lies on a file system without locks", shown(path));
    return lock;
  }
  return fail(Error::io(IoKind::kOther, "lock acquisition failed due to I/O error"));
}

FileLock::~FileLock() {
  if (descriptor_.is_open()) ::flock(descriptor_.number(), LOCK_UN);
}

}  // namespace torvane::platform
