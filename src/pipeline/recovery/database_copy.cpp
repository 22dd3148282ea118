#include "pipeline/recovery/database_copy.h"

#include "base/sqlite.h"
#include "pipeline/recovery/private_file.h"
#include "pipeline/state/work_paths.h"
#include "platform/files.h"
#include "reconstruction/colmap/database_fingerprint.h"

namespace torvane::pipeline {
namespace {

Result<std::string> identity_of(const Path& database, const CancelToken& cancel) {
  return TRY(reconstruction::fingerprint_colmap_database_stable(database, cancel))
      .matches_fingerprint;
}

Result<> copy_pages(const Path& source, const Path& target, const CancelToken& cancel) {
  const auto from =
      TRY(reconstruction::map_colmap_database_error(SqliteDatabase::open_writable(source)));
  const auto to =
      TRY(reconstruction::map_colmap_database_error(SqliteDatabase::open_writable(target)));
  const auto copied = from.copy_to(to, cancel);
  if (!copied && copied.error().io_kind() == IoKind::kWouldBlock)
    return fail(Error::io(IoKind::kWouldBlock,
                          "COLMAP database is in use; SQLite backup could not complete"));
  TRY(reconstruction::map_colmap_database_error(copied));
  return reconstruction::map_colmap_database_error(to.execute("PRAGMA wal_checkpoint(TRUNCATE)"));
}

}  // namespace

Result<bool> check_database_copy_target(const Path& root, const Path& database) {
  if (!is_inside(database, root))
    return unsafe_file_error("Database copy is outside the task's private work directory");
  const Path below = tidy(database).lexically_relative(tidy(root));
  if (std::ranges::find(below, Path(kReshootSnapshotFolder)) != below.end())
    return unsafe_file_error("Immutable source snapshots cannot be opened for database copy");
  const bool exists = TRY(check_private_file(root, database));
  for (const Path& sidecar : database_sidecars(database))
    if (TRY(check_private_file(root, sidecar)) && !exists)
      return unsafe_file_error("Unsafe database copy sidecar");
  return exists;
}

Result<> backup_colmap_database(const Path& root, const Path& source, const Path& target,
                                const CancelToken& cancel) {
  if (!TRY(check_database_copy_target(root, source))) return fail(Error::io(ENOENT));
  const bool replaces = TRY(check_database_copy_target(root, target));
  if (same_path(source, target) ||
      (replaces && TRY(platform::real_path(source)) == TRY(platform::real_path(target))))
    return fail("Database copy source and target are identical");
  TRY(reconstruction::take_in_pending_changes(source, cancel));
  const std::string identity = TRY(identity_of(source, cancel));
  TRY(copy_pages(source, target, cancel));
  if (TRY(identity_of(target, cancel)) != identity)
    return fail("SQLite database copy failed semantic verification");
  return TRY(platform::File::open_to_write(target)).sync();
}

}  // namespace torvane::pipeline
