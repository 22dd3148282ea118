// The documents of the system: JSON files that survive whatever happens to the program that writes
// them. A reader finds the old document or the new one, always whole.
#pragma once

#include <mutex>
#include <string_view>

#include "json/file.h"
#include "platform/file_lock.h"

namespace torvane::project {

// Replaces the target by this content, or leaves it as it was. Its folder must exist; a symbolic
// link is replaced, not followed. A failure is an I/O error whose context names the step:
// "io_substep=write_state_temp".
Result<> write_project_json_atomically(const Path& target, std::string_view bytes);

// Pretty text. A record that can't be written touches no file.
template <class T>
Result<> save_json_document(const Path& path, const T& record) {
  return write_project_json_atomically(path, TRY(json::pretty_text(record)));
}

// Installs a finished file of any size. After a failure the temporary file is still there.
Result<> run_atomic_publication(const Path& temporary, const Path& destination);

// Held around each load, change and save of a document that several programs write. The mutex keeps
// out our own threads even where the file system has no locks.
struct DocumentLock {
  std::unique_lock<std::mutex> threads;
  platform::FileLock programs;

  // Waits. The lock file lies beside the document; its folder is created when missing.
  static Result<DocumentLock> take(std::mutex& mutex, const Path& lock_file);
};

}  // namespace torvane::project
