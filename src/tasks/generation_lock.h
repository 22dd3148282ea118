// One generation runs at a time, whichever program it belongs to.
#pragma once

#include "base/service_error.h"
#include "platform/file_lock.h"

namespace torvane::tasks {

// "TASK_BUSY" when another one works, and only then: an error that lasts is told as what it is.
ServiceResult<platform::FileLock> take_generation_lock(const Path& path);

}  // namespace torvane::tasks
