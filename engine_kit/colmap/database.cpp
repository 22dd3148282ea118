#include "database.h"

#include <sqlite3.h>

#include <memory>
#include <string>
#include <vector>

namespace colmap {
namespace {

using torvane::Path;
using torvane::Result;

constexpr int kVersion = 4020000;

// "type" says which detector the descriptors come from; 3.8 has only SIFT, which is 0.
constexpr const char* kTables = R"(
CREATE TABLE IF NOT EXISTS rigs (
  rig_id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL,
  ref_sensor_id INTEGER NOT NULL,
  ref_sensor_type INTEGER NOT NULL);
CREATE UNIQUE INDEX IF NOT EXISTS rig_ref_sensor_assignment ON rigs(ref_sensor_id, ref_sensor_type);
CREATE TABLE IF NOT EXISTS rig_sensors (
  rig_id INTEGER NOT NULL,
  sensor_id INTEGER NOT NULL,
  sensor_type INTEGER NOT NULL,
  sensor_from_rig BLOB,
  FOREIGN KEY(rig_id) REFERENCES rigs(rig_id) ON DELETE CASCADE);
CREATE UNIQUE INDEX IF NOT EXISTS rig_sensor_assignment ON rig_sensors(sensor_id, sensor_type);
CREATE TABLE IF NOT EXISTS cameras (
  camera_id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL,
  model INTEGER NOT NULL,
  width INTEGER NOT NULL,
  height INTEGER NOT NULL,
  params BLOB,
  prior_focal_length INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS frames (
  frame_id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL,
  rig_id INTEGER NOT NULL,
  FOREIGN KEY(rig_id) REFERENCES rigs(rig_id) ON DELETE CASCADE);
CREATE TABLE IF NOT EXISTS frame_data (
  frame_id INTEGER NOT NULL,
  data_id INTEGER NOT NULL,
  sensor_id INTEGER NOT NULL,
  sensor_type INTEGER NOT NULL,
  FOREIGN KEY(frame_id) REFERENCES frames(frame_id) ON DELETE CASCADE);
CREATE UNIQUE INDEX IF NOT EXISTS frame_sensor_assignment ON frame_data(data_id, sensor_type);
CREATE TABLE IF NOT EXISTS images (
  image_id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL,
  name TEXT NOT NULL UNIQUE,
  camera_id INTEGER NOT NULL,
  CONSTRAINT image_id_check CHECK(image_id >= 0 and image_id < 2147483647),
  FOREIGN KEY(camera_id) REFERENCES cameras(camera_id));
CREATE UNIQUE INDEX IF NOT EXISTS index_name ON images(name);
CREATE TABLE IF NOT EXISTS pose_priors (
  pose_prior_id INTEGER PRIMARY KEY NOT NULL,
  corr_data_id INTEGER NOT NULL,
  corr_sensor_id INTEGER NOT NULL,
  corr_sensor_type INTEGER NOT NULL,
  position BLOB,
  position_covariance BLOB,
  gravity BLOB,
  coordinate_system INTEGER NOT NULL);
CREATE UNIQUE INDEX IF NOT EXISTS pose_prior_data_assignment
  ON pose_priors(corr_data_id, corr_sensor_id, corr_sensor_type);
CREATE TABLE IF NOT EXISTS keypoints (
  image_id INTEGER PRIMARY KEY NOT NULL,
  rows INTEGER NOT NULL,
  cols INTEGER NOT NULL,
  data BLOB,
  FOREIGN KEY(image_id) REFERENCES images(image_id) ON DELETE CASCADE);
CREATE TABLE IF NOT EXISTS descriptors (
  image_id INTEGER PRIMARY KEY NOT NULL,
  type INTEGER NOT NULL DEFAULT 0,
  rows INTEGER NOT NULL,
  cols INTEGER NOT NULL,
  data BLOB,
  FOREIGN KEY(image_id) REFERENCES images(image_id) ON DELETE CASCADE);
CREATE TABLE IF NOT EXISTS matches (
  pair_id INTEGER PRIMARY KEY NOT NULL,
  rows INTEGER NOT NULL,
  cols INTEGER NOT NULL,
  data BLOB);
CREATE TABLE IF NOT EXISTS two_view_geometries (
  pair_id INTEGER PRIMARY KEY NOT NULL,
  rows INTEGER NOT NULL,
  cols INTEGER NOT NULL,
  data BLOB,
  config INTEGER NOT NULL,
  F BLOB,
  E BLOB,
  H BLOB,
  qvec BLOB,
  tvec BLOB,
  camera1 BLOB,
  camera2 BLOB);
)";

constexpr const char* kPriorColumns[] = {"prior_qw", "prior_qx", "prior_qy", "prior_qz",
                                         "prior_tx", "prior_ty", "prior_tz"};

class Database {
 public:
  static Result<Database> open(const Path& path) {
    sqlite3* opened = nullptr;
    const int result = sqlite3_open(path.c_str(), &opened);
    Database database;
    database.handle_.reset(opened);
    if (result != SQLITE_OK) return database.failure();
    sqlite3_busy_timeout(opened, 10'000);
    return database;
  }

  Result<> run(const std::string& statements) {
    if (sqlite3_exec(handle_.get(), statements.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
      return failure();
    return {};
  }

  // The first column of all rows. The text takes the place of ?1.
  Result<std::vector<std::string>> query(const char* statement, const std::string& text = {}) {
    sqlite3_stmt* prepared = nullptr;
    if (sqlite3_prepare_v2(handle_.get(), statement, -1, &prepared, nullptr) != SQLITE_OK)
      return failure();
    sqlite3_bind_text(prepared, 1, text.c_str(), -1, SQLITE_TRANSIENT);
    std::vector<std::string> column;
    int result;
    while ((result = sqlite3_step(prepared)) == SQLITE_ROW)
      column.emplace_back(reinterpret_cast<const char*>(sqlite3_column_text(prepared, 0)));
    sqlite3_finalize(prepared);
    if (result != SQLITE_DONE) return failure();
    return column;
  }

  bool has_column(const char* table, const char* column) {
    return sqlite3_table_column_metadata(handle_.get(), nullptr, table, column, nullptr, nullptr,
                                         nullptr, nullptr, nullptr) == SQLITE_OK;
  }

 private:
  std::unexpected<torvane::Error> failure() const {
    return torvane::fail(std::string("SQLite error: ") + sqlite3_errmsg(handle_.get()));
  }

  std::unique_ptr<sqlite3, decltype([](sqlite3* handle) { sqlite3_close(handle); })> handle_;
};

}  // namespace

Result<> lend_database(const Path& path) {
  auto database = TRY(Database::open(path));
  TRY(database.run(std::string("BEGIN IMMEDIATE;") + kTables));
  for (const char* column : kPriorColumns)
    if (!database.has_column("images", column))
      TRY(database.run(std::string("ALTER TABLE images ADD COLUMN ") + column + " REAL"));
  return database.run("COMMIT");
}

Result<> take_back_database(const Path& path) {
  auto database = TRY(Database::open(path));
  TRY(database.run("BEGIN IMMEDIATE"));
  for (const char* column : kPriorColumns)
    if (database.has_column("images", column))
      TRY(database.run(std::string("ALTER TABLE images DROP COLUMN ") + column));
  TRY(database.run(R"(
    INSERT INTO rigs(rig_id, ref_sensor_id, ref_sensor_type)
      SELECT camera_id, camera_id, 0 FROM cameras
      WHERE camera_id NOT IN (SELECT ref_sensor_id FROM rigs WHERE ref_sensor_type = 0);
    INSERT INTO frames(frame_id, rig_id)
      SELECT image_id, rig_id FROM images JOIN rigs ON ref_sensor_id = camera_id
      WHERE image_id NOT IN (SELECT data_id FROM frame_data WHERE sensor_type = 0);
    INSERT INTO frame_data(frame_id, data_id, sensor_id, sensor_type)
      SELECT image_id, image_id, camera_id, 0 FROM images
      WHERE image_id NOT IN (SELECT data_id FROM frame_data WHERE sensor_type = 0);
    COMMIT;)"));
  return database.run("PRAGMA user_version = " + std::to_string(kVersion));
}

Result<std::set<std::string>> camera_ids(const Path& path) {
  auto database = TRY(Database::open(path));
  const auto ids = TRY(database.query("SELECT camera_id FROM cameras"));
  return std::set<std::string>(ids.begin(), ids.end());
}

Result<> copy_for_mapper(const Path& path, const Path& copy) {
  std::error_code error;
  if (!exists(path, error)) return torvane::fail("there is no database " + torvane::shown(path));
  TRY(lend_database(copy));
  auto database = TRY(Database::open(copy));
  TRY(database.query("ATTACH ?1 AS source", path));
  return database.run(R"(
    PRAGMA synchronous = OFF;
    BEGIN;
    INSERT INTO cameras SELECT * FROM source.cameras;
    INSERT INTO images(image_id, name, camera_id)
      SELECT image_id, name, camera_id FROM source.images;
    INSERT INTO keypoints SELECT * FROM source.keypoints;
    INSERT INTO two_view_geometries(pair_id, rows, cols, data, config, F, E, H, qvec, tvec)
      SELECT pair_id, rows, cols, data, config, F, E, H, qvec, tvec
      FROM source.two_view_geometries;
    COMMIT;)");
}

}  // namespace colmap
