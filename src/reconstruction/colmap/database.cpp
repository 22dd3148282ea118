#include "reconstruction/colmap/database.h"

#include "base/failure_name.h"
#include "base/sqlite_retry.h"
#include "platform/files.h"
#include "reconstruction/colmap/validation_error.h"

namespace torvane::reconstruction {
namespace {

// SQLite has emptied a journal when it begins with zeros.
Result<bool> is_spent_journal(const Path& journal) {
  std::array<char, 8> start;
  const auto file = TRY(platform::File::open(journal));
  return TRY(file.read(start)) == start.size() && start == std::array<char, 8>{};
}

Result<> checkpoint(const SqliteDatabase& database) {
  // The first read undoes what was left half done in a journal.
  TRY(database.execute("SELECT COUNT(*) FROM sqlite_master"));
  auto row = TRY(database.query("PRAGMA wal_checkpoint(TRUNCATE)"));
  // Whether others held it, the pages that wait, and how many of them were taken in.
  if (TRY(row.next()) && (row.integer(0) != 0 || row.integer(1) != row.integer(2)))
    return fail(
        named(FailureName::kDatabaseInUse,
              Error::io(IoKind::kWouldBlock,
                        "COLMAP database is in use; SQLite checkpoint could not complete")));
  return {};
}

}  // namespace

Error map_colmap_database_error(const Error& failure) {
  if (failure.kind() == Error::Kind::kIo) return failure;
  return named(FailureName::kDamagedDatabase,
               Error::damaged("COLMAP database validation failed: " + failure.detail()));
}

Result<bool> ColmapRows::next() { return map_colmap_database_error(query_.next()); }

Result<std::string_view> ColmapRows::text(int column) const {
  return map_colmap_database_error(query_.checked_text(column));
}

Result<DatabaseMatrix> ColmapRows::matrix(int first_column, size_t value_size) const {
  const auto rows = TRY(number<int64_t>(first_column));
  const auto cols = TRY(number<int64_t>(first_column + 1));
  const std::string_view data = query_.bytes(first_column + 2).value_or("");
  uint64_t size = 0;
  if (rows < 0 || cols < 0 || __builtin_mul_overflow(rows, cols, &size) ||
      __builtin_mul_overflow(size, value_size, &size) || size != data.size())
    return artifact_unavailable_error();
  return DatabaseMatrix{static_cast<uint64_t>(rows), static_cast<uint64_t>(cols), data};
}

Result<ColmapDatabase> ColmapDatabase::open_immutable(const Path& path) {
  const Path real = TRY(platform::real_path(path));
  TRY(check_database_sidecars(real));
  return ColmapDatabase(TRY(map_colmap_database_error(SqliteDatabase::open_immutable(real))));
}

Result<ColmapRows> ColmapDatabase::query(std::string_view sql) const {
  return ColmapRows(TRY(map_colmap_database_error(database_.query(sql))));
}

Result<std::vector<TableColumn>> ColmapDatabase::read_table_columns(std::string_view table) const {
  std::vector<TableColumn> columns;
  auto row = TRY(query(fmt::format("PRAGMA table_info(\"{}\")", table)));
  while (TRY(row.next())) {
    TableColumn column;
    column.name = TRY(row.text(1));
    column.type = TRY(row.text(2));
    column.notnull = TRY(row.number<int64_t>(3));
    column.pk = TRY(row.number<int64_t>(5));
    if (const auto value = row.values().text(4)) column.dflt_value = *value;
    columns.push_back(std::move(column));
  }
  return columns;
}

Result<> ColmapDatabase::check_integrity(const CancelToken& cancel) const {
  auto answer = TRY(query("PRAGMA integrity_check(1)"));
  const Result<bool> answered = answer.query_.next(cancel);
  TRY(cancel.check());
  if (!TRY(map_colmap_database_error(answered)) || TRY(answer.text(0)) != "ok")
    return artifact_unavailable_error();
  return {};
}

Result<> take_in_pending_changes(const Path& database, const CancelToken& cancel) {
  if (!platform::path_exists(database) || check_database_sidecars(database)) return {};
  const auto connection = TRY(map_colmap_database_error(SqliteDatabase::open_writable(database)));
  const auto start = std::chrono::steady_clock::now();
  while (true) {
    const auto done = checkpoint(connection);
    if (done || done.error().io_kind() != IoKind::kWouldBlock ||
        !TRY(wait_for_sqlite_retry(start, cancel)))
      return map_colmap_database_error(done);
  }
}

Result<> check_database_sidecars(const Path& database) {
  for (const char* suffix : {"-wal", "-journal"}) {
    const Path sidecar = database.native() + suffix;
    const auto status = platform::link_status(sidecar);
    if (!status && status.error().is_not_found()) continue;
    if (!status) return fail(status.error());
    const bool empty = status->is_regular() && status->size == 0;
    const bool spent = sidecar.native().ends_with("-journal") && status->is_regular() &&
                       TRY(is_spent_journal(sidecar));
    if (!empty && !spent)
      return fail(
          named(FailureName::kDatabaseInUse,
                Error::io(IoKind::kWouldBlock, "COLMAP database has pending sidecar writes")));
  }
  return {};
}

}  // namespace torvane::reconstruction
