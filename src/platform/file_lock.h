// One lock on a whole file, across processes. The open handle is the lock: it ends with the object
// or with the process, however that ends. Engines started meanwhile don't inherit it: they have it
// until they begin, but it is given back for them, too.
#pragma once

#include "base/result.h"
#include "platform/descriptor.h"

namespace torvane::platform {

enum class LockWait { kNo, kYes };

class FileLock {
 public:
  // Creates the file when missing and never changes its content. When somebody else holds the lock
  // and waiting is not wanted: an I/O error of kind WouldBlock. On a file system without locks the
  // result is a lock that excludes nobody.
  static Result<FileLock> take(const Path& path, LockWait wait);
  FileLock(FileLock&&) = default;
  FileLock& operator=(FileLock&&) = default;
  ~FileLock();

 private:
  explicit FileLock(Descriptor descriptor) : descriptor_(std::move(descriptor)) {}
  Descriptor descriptor_;
};

}  // namespace torvane::platform
