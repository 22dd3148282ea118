// SQLite databases, row by row.
//
//   auto database = TRY(SqliteDatabase::open_immutable(path));
//   auto query = TRY(database.query("SELECT image_id, name FROM images WHERE camera_id = ?"));
//   query.bind(1, camera_id);
//   while (TRY(query.next())) use(query.integer(0), query.text(1));
//
// What others hold or the system refuses is an I/O error (sqlite_retry.h waits for the former);
// everything else is a damaged database, in SQLite's own words.
#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/cancel_token.h"
#include "base/result.h"

struct sqlite3;
struct sqlite3_stmt;

namespace torvane {

class SqliteQuery {
 public:
  // Parameters count from 1. Binding begins the query anew; the text must live until it has ended.
  void bind(int parameter, int64_t value);
  void bind(int parameter, std::string_view text);

  // False after the last row.
  Result<bool> next();
  // Where SQLite may need long for a row: a cancel ends its search.
  Result<bool> next(const CancelToken& cancel);

  // Of the present row; columns count from 0. Nothing for NULL. Text and bytes are good until the
  // next row.
  std::optional<int64_t> integer(int column) const;
  std::optional<double> real(int column) const;
  std::optional<std::string_view> text(int column) const;
  std::optional<std::string_view> bytes(int column) const;

  // For databases from outside, whose values may be anything: a failure unless the column holds a
  // whole number that T can take, or UTF-8 text.
  template <std::integral T>
  Result<T> checked_number(int column) const {
    const int64_t value = TRY(checked_integer(column));
    if (!std::in_range<T>(value))
      return damaged("Integer " + std::to_string(value) + " out of range");
    return static_cast<T>(value);
  }
  Result<std::string_view> checked_text(int column) const;

  int columns() const;  // of every row
  // How the value is stored; what the column was declared as doesn't matter.
  enum class Type { kInteger, kReal, kText, kBytes, kNull };
  Type type(int column) const;

 private:
  friend class SqliteDatabase;
  explicit SqliteQuery(sqlite3_stmt* statement);
  Result<int64_t> checked_integer(int column) const;
  std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> statement_;
};

class SqliteDatabase {
 public:
  // Without any lock, and without looking for changes that wait beside the file: for a database
  // that nobody writes, and may come from anybody: a query of ours reads the tables of that name,
  // and no more memory than the file's size goes into one value.
  static Result<SqliteDatabase> open_immutable(const Path& path);
  // Made when missing.
  static Result<SqliteDatabase> open_writable(const Path& path);

  Result<SqliteQuery> query(std::string_view sql) const;
  // One or several statements whose rows nobody wants.
  Result<> execute(const std::string& sql) const;
  // Puts all that is in this database in the place of what the other one holds.
  Result<> copy_to(const SqliteDatabase& target, const CancelToken& cancel = {}) const;

 private:
  explicit SqliteDatabase(sqlite3* connection);
  static Result<SqliteDatabase> open(const std::string& name, int flags);
  std::unique_ptr<sqlite3, int (*)(sqlite3*)> connection_;
};

}  // namespace torvane
