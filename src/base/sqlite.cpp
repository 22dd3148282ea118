#include "base/sqlite.h"

#include <fmt/format.h>
#include <sqlite3.h>

#include <algorithm>

#include "base/failure_name.h"
#include "base/sqlite_retry.h"
#include "base/text.h"
#include "base/url.h"

namespace torvane {
namespace {

// Nothing when the database or the statement itself is at fault.
std::optional<IoKind> io_kind_of(int code) {
  switch (code) {
    case SQLITE_PERM:
    case SQLITE_READONLY:
      return IoKind::kPermissionDenied;
    case SQLITE_BUSY:
    case SQLITE_LOCKED:
      return IoKind::kWouldBlock;
    case SQLITE_INTERRUPT:
      return IoKind::kInterrupted;
    case SQLITE_FULL:
      return IoKind::kStorageFull;
    case SQLITE_NOMEM:
    case SQLITE_IOERR:
    case SQLITE_CANTOPEN:
    case SQLITE_PROTOCOL:
      return IoKind::kOther;
    default:
      return std::nullopt;
  }
}

Error error_of(int code, const char* text) {
  const auto kind = io_kind_of(code & 0xff);
  if (!kind) return Error::damaged(text);
  const Error error = Error::io(*kind, text);
  return kind == IoKind::kWouldBlock ? named(FailureName::kDatabaseInUse, error) : error;
}

Error error_of(sqlite3* connection) {
  return error_of(sqlite3_errcode(connection), sqlite3_errmsg(connection));
}

}  // namespace

SqliteQuery::SqliteQuery(sqlite3_stmt* statement) : statement_(statement, sqlite3_finalize) {}

void SqliteQuery::bind(int parameter, int64_t value) {
  sqlite3_reset(statement_.get());
  sqlite3_bind_int64(statement_.get(), parameter, value);
}

void SqliteQuery::bind(int parameter, std::string_view text) {
  sqlite3_reset(statement_.get());
  sqlite3_bind_text64(statement_.get(), parameter, text.data(), text.size(), SQLITE_STATIC,
                      SQLITE_UTF8);
}

Result<bool> SqliteQuery::next() {
  switch (sqlite3_step(statement_.get())) {
    case SQLITE_ROW:
      return true;
    case SQLITE_DONE:
      return false;
    default:
      return fail(error_of(sqlite3_db_handle(statement_.get())));
  }
}

Result<bool> SqliteQuery::next(const CancelToken& cancel) {
  // SQLite asks again and again. An interrupt from outside would be lost when it came just before
  // the search begins.
  sqlite3* connection = sqlite3_db_handle(statement_.get());
  const auto is_cancelled = [](void* token) -> int {
    return static_cast<const CancelToken*>(token)->cancelled();
  };
  constexpr int kSteps = 100;
  sqlite3_progress_handler(connection, kSteps, is_cancelled, const_cast<CancelToken*>(&cancel));
  const Result<bool> row = next();
  sqlite3_progress_handler(connection, 0, nullptr, nullptr);
  TRY(cancel.check());
  return row;
}

std::optional<int64_t> SqliteQuery::integer(int column) const {
  if (sqlite3_column_type(statement_.get(), column) == SQLITE_NULL) return std::nullopt;
  return sqlite3_column_int64(statement_.get(), column);
}

std::optional<double> SqliteQuery::real(int column) const {
  if (sqlite3_column_type(statement_.get(), column) == SQLITE_NULL) return std::nullopt;
  return sqlite3_column_double(statement_.get(), column);
}

std::optional<std::string_view> SqliteQuery::text(int column) const {
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_.get(), column));
  if (!text) return std::nullopt;
  return std::string_view(text,
                          static_cast<size_t>(sqlite3_column_bytes(statement_.get(), column)));
}

std::optional<std::string_view> SqliteQuery::bytes(int column) const {
  if (sqlite3_column_type(statement_.get(), column) == SQLITE_NULL) return std::nullopt;
  const auto* bytes = static_cast<const char*>(sqlite3_column_blob(statement_.get(), column));
  const auto size = static_cast<size_t>(sqlite3_column_bytes(statement_.get(), column));
  return bytes ? std::string_view(bytes, size) : std::string_view();
}

int SqliteQuery::columns() const { return sqlite3_column_count(statement_.get()); }

SqliteQuery::Type SqliteQuery::type(int column) const {
  switch (sqlite3_column_type(statement_.get(), column)) {
    case SQLITE_INTEGER:
      return Type::kInteger;
    case SQLITE_FLOAT:
      return Type::kReal;
    case SQLITE_TEXT:
      return Type::kText;
    case SQLITE_BLOB:
      return Type::kBytes;
    default:
      return Type::kNull;
  }
}

Result<int64_t> SqliteQuery::checked_integer(int column) const {
  if (type(column) != Type::kInteger)
    return damaged(fmt::format("Invalid column type at index: {}", column));
  return sqlite3_column_int64(statement_.get(), column);
}

Result<std::string_view> SqliteQuery::checked_text(int column) const {
  if (type(column) != Type::kText || !is_utf8(*text(column)))
    return damaged(fmt::format("Invalid column type at index: {}", column));
  return *text(column);
}

SqliteDatabase::SqliteDatabase(sqlite3* connection) : connection_(connection, sqlite3_close) {}

Result<SqliteDatabase> SqliteDatabase::open(const std::string& name, int flags) {
  sqlite3* connection = nullptr;
  const int code = sqlite3_open_v2(name.c_str(), &connection, flags | SQLITE_OPEN_NOMUTEX, nullptr);
  SqliteDatabase database(connection);  // SQLite wants it closed also after a failure
  if (code != SQLITE_OK) return fail(error_of(connection));
  return database;
}

Result<SqliteDatabase> SqliteDatabase::open_immutable(const Path& path) {
  // Only an address can have options.
  SqliteDatabase database = TRY(open("file:" + percent_encoded(path.native()) + "?immutable=1",
                                     SQLITE_OPEN_READONLY | SQLITE_OPEN_URI));
  sqlite3* connection = database.connection_.get();
  sqlite3_db_config(connection, SQLITE_DBCONFIG_TRUSTED_SCHEMA, 0, nullptr);
  sqlite3_db_config(connection, SQLITE_DBCONFIG_ENABLE_VIEW, 0, nullptr);
  sqlite3_drop_modules(connection, nullptr);  // no tables but plain ones
  std::error_code ignored;
  const uint64_t size = std::filesystem::file_size(path, ignored);
  sqlite3_limit(connection, SQLITE_LIMIT_LENGTH, std::clamp<uint64_t>(size, 1 << 16, 1 << 30));
  return database;
}

Result<SqliteDatabase> SqliteDatabase::open_writable(const Path& path) {
  return open(path.native(), SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE);
}

Result<SqliteQuery> SqliteDatabase::query(std::string_view sql) const {
  sqlite3_stmt* statement = nullptr;
  if (sqlite3_prepare_v2(connection_.get(), sql.data(), static_cast<int>(sql.size()), &statement,
                         nullptr) != SQLITE_OK)
    return fail(error_of(connection_.get()));
  return SqliteQuery(statement);
}

Result<> SqliteDatabase::execute(const std::string& sql) const {
  if (sqlite3_exec(connection_.get(), sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
    return fail(error_of(connection_.get()));
  return {};
}

Result<> SqliteDatabase::copy_to(const SqliteDatabase& target, const CancelToken& cancel) const {
  constexpr int kPages = 128;  // between two looks at the cancel
  sqlite3* const to = target.connection_.get();
  const std::unique_ptr<sqlite3_backup, int (*)(sqlite3_backup*)> copy(
      sqlite3_backup_init(to, "main", connection_.get(), "main"), sqlite3_backup_finish);
  if (!copy) return fail(error_of(to));
  std::optional<std::chrono::steady_clock::time_point> busy_since;
  while (true) {
    TRY(cancel.check());
    const int code = sqlite3_backup_step(copy.get(), kPages);
    if (code == SQLITE_DONE) return {};
    if (code == SQLITE_OK) {
      busy_since.reset();
      continue;
    }
    const bool held = code == SQLITE_BUSY || code == SQLITE_LOCKED;
    if (!busy_since) busy_since = std::chrono::steady_clock::now();
    if (!held || !TRY(wait_for_sqlite_retry(*busy_since, cancel)))
      return fail(error_of(code, sqlite3_errstr(code)));
  }
}

}  // namespace torvane
