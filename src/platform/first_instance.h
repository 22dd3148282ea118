// One program at a time for a folder. Those that are started later ask the first one to show itself
// and end.
#pragma once

#include "platform/file_lock.h"

namespace torvane::platform {

class FirstInstance {
 public:
  // Nothing where another program is the first one; that has been asked. A killed program leaves
  // nothing that counts. Waits a little for a program that is starting or ending.
  static Result<std::optional<FirstInstance>> become(const Path& folder);

  // Can be read from once a later program has asked.
  int descriptor() const { return requests_.number(); }
  // Forgets the requests that have come. True when there was one.
  bool take_requests() const;

 private:
  FirstInstance(FileLock lock, Descriptor requests)
      : lock_(std::move(lock)), requests_(std::move(requests)) {}

  FileLock lock_;
  Descriptor requests_;
};

}  // namespace torvane::platform
