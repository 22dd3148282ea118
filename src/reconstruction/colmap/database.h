// COLMAP's database, "database.db", as others left it: nothing here writes to it, and none of its
// values is believed before it has been looked at.
#pragma once

#include <vector>

#include "base/sqlite.h"

namespace torvane::reconstruction {

// A failure of SQLite that says nothing about the data (busy, out of reach, disk full) stays an I/O
// error. Every other one becomes "COLMAP database validation failed: ..." with SQLite's words.
Error map_colmap_database_error(const Error& failure);
template <class T>
Result<T> map_colmap_database_error(Result<T> result) {
  if (result) return result;
  return fail(map_colmap_database_error(result.error()));
}

// The ids of two images, which COLMAP makes one number of: the smaller one times this, plus the
// other.
struct ImagePair {
  static constexpr int64_t kFactor = 2'147'483'647;
  explicit ImagePair(int64_t pair_id) : first(pair_id / kFactor), second(pair_id % kFactor) {}
  int64_t first, second;
};

// Numbers in rows and columns, as COLMAP keeps keypoints, descriptors and matches.
struct DatabaseMatrix {
  uint64_t rows = 0, cols = 0;
  std::string_view data;  // good until the next row
};

// A keypoint is a place, and with it a size and an angle or a whole shape.
constexpr bool is_keypoint_width(std::integral auto columns) {
  return columns == 2 || columns == 4 || columns == 6;
}

class ColmapRows {
 public:
  Result<bool> next();

  // Failures for a value of another kind.
  template <std::integral T>
  Result<T> number(int column) const {
    return map_colmap_database_error(query_.checked_number<T>(column));
  }
  Result<std::string_view> text(int column) const;
  // Three columns from this one on: rows, cols and data. A size that the data doesn't have is
  // an artifact_unavailable_error().
  Result<DatabaseMatrix> matrix(int first_column, size_t value_size) const;
  const SqliteQuery& values() const { return query_; }

 private:
  friend class ColmapDatabase;
  explicit ColmapRows(SqliteQuery query) : query_(std::move(query)) {}
  SqliteQuery query_;
};

struct TableColumn {
  std::string name;
  std::string type;  // as declared
  int64_t notnull = 0;
  std::optional<std::string> dflt_value;
  int64_t pk = 0;  // place in the primary key, from 1; 0 when it isn't part of it
};

class ColmapDatabase {
 public:
  // Nobody may write meanwhile. Refuses a database with pending changes, as
  // check_database_sidecars() does.
  static Result<ColmapDatabase> open_immutable(const Path& path);

  Result<ColmapRows> query(std::string_view sql) const;
  // Empty when there is no such table. The name is part of the SQL: only one of our own.
  Result<std::vector<TableColumn>> read_table_columns(std::string_view table) const;
  // SQLite finds the file sound. Reads all of it, which a cancel ends.
  Result<> check_integrity(const CancelToken& cancel = {}) const;

 private:
  explicit ColmapDatabase(SqliteDatabase database) : database_(std::move(database)) {}
  SqliteDatabase database_;
};

// A COLMAP that was killed leaves what it had finished beside the database of its run, where only
// SQLite finds it: takes it in. No engine may be at work there; another program that looks into the
// database is waited for, for two seconds.
Result<> take_in_pending_changes(const Path& database, const CancelToken& cancel = {});

// Fails as "would block" while changes wait beside the database that reading it doesn't show.
Result<> check_database_sidecars(const Path& database);

}  // namespace torvane::reconstruction
