#include "tasks/generation_lock.h"

#include "base/failure_name.h"
#include "platform/files.h"

namespace torvane::tasks {

ServiceResult<platform::FileLock> take_generation_lock(const Path& path) {
  TRY(platform::create_folders(path.parent_path()));
  auto lock = platform::FileLock::take(path, platform::LockWait::kNo);
  if (lock) return *std::move(lock);
  if (lock.error().io_kind() != IoKind::kWouldBlock) return std::unexpected(lock.error());
  return fail("TASK_BUSY",
              named(FailureName::kGenerationRuns,
                    Error::message("Generation execution is locked: " + lock.error().detail())));
}

}  // namespace torvane::tasks
