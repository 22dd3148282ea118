#include "project/document.h"

#include "base/log.h"
#include "base/text.h"
#include "platform/random.h"

namespace torvane::project {
namespace {

constexpr size_t kLongestName = 200;  // so that the id and the ending still have room

Path temporary_sibling(const Path& target) {
  const std::string name = target.filename().native();
  const bool fits = is_utf8(name) && name.size() <= kLongestName;
  Path sibling = target;
  return sibling.replace_filename(
      fmt::format(".{}.{}.tmp", fits ? name : "data.json", platform::random_uuid().text()));
}

Result<> write_and_sync(const platform::File& file, std::string_view bytes) {
  TRY_CONTEXT(file.write(bytes), "io_substep=write_state_temp");
  TRY_CONTEXT(file.sync(), "io_substep=sync_state_temp");
  const auto status = TRY_CONTEXT(file.status(), "io_substep=verify_state_temp");
  if (status.size == bytes.size()) return {};
  return fail(
      Error::io(IoKind::kInvalidData, "JSON temporary file length does not match serialized data")
          .with_context("io_substep=verify_state_temp"));
}

Result<> replace(const Path& temporary, const Path& target) {
  TRY_CONTEXT(platform::move_replacing(temporary, target), "io_substep=replace_with_backup");
  return {};
}

}  // namespace

Result<> write_project_json_atomically(const Path& target, std::string_view bytes) {
  const Path temporary = temporary_sibling(target);
  const auto file =
      TRY_CONTEXT(platform::File::create_new(temporary), "io_substep=create_state_temp");
  Result<> written = write_and_sync(file, bytes);
  if (written) written = replace(temporary, target);
  if (written) return {};
  if (const auto removed = platform::remove_file(temporary); !removed)
    log::warning("project", "io_substep=cleanup_state_temp: {}", removed.error().detail());
  return written;
}

Result<> run_atomic_publication(const Path& temporary, const Path& destination) {
  return platform::install(temporary, destination);
}

Result<DocumentLock> DocumentLock::take(std::mutex& mutex, const Path& lock_file) {
  TRY(platform::create_folders(lock_file.parent_path()));
  std::unique_lock threads(mutex);
  auto programs = TRY(platform::FileLock::take(lock_file, platform::LockWait::kYes));
  return DocumentLock{std::move(threads), std::move(programs)};
}

}  // namespace torvane::project
