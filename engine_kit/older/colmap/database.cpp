#include "database.h"

#include <string>

#include "base/sqlite.h"

namespace colmap {
namespace {

using torvane::Path;
using torvane::Result;
using torvane::SqliteDatabase;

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

Result<SqliteDatabase> open(const Path& path) {
  auto database = TRY(SqliteDatabase::open_writable(path));
  TRY(database.execute("PRAGMA busy_timeout = 10000"));
  return database;
}

Result<bool> images_have(const SqliteDatabase& database, std::string_view column) {
  auto query = TRY(database.query("SELECT 1 FROM pragma_table_info('images') WHERE name = ?"));
  query.bind(1, column);
  return query.next();
}

}  // namespace

Result<> lend_database(const Path& path) {
  auto database = TRY(open(path));
  TRY(database.execute(std::string("BEGIN IMMEDIATE;") + kTables));
  for (const char* column : kPriorColumns)
    if (!TRY(images_have(database, column)))
      TRY(database.execute(std::string("ALTER TABLE images ADD COLUMN ") + column + " REAL"));
  return database.execute("COMMIT");
}

Result<> take_back_database(const Path& path) {
  auto database = TRY(open(path));
  TRY(database.execute("BEGIN IMMEDIATE"));
  for (const char* column : kPriorColumns)
    if (TRY(images_have(database, column)))
      TRY(database.execute(std::string("ALTER TABLE images DROP COLUMN ") + column));
  TRY(database.execute(R"(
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
  return database.execute("PRAGMA user_version = " + std::to_string(kVersion));
}

Result<std::set<std::string>> camera_ids(const Path& path) {
  auto database = TRY(open(path));
  auto query = TRY(database.query("SELECT camera_id FROM cameras"));
  std::set<std::string> ids;
  while (TRY(query.next())) ids.insert(std::to_string(query.integer(0).value_or(0)));
  return ids;
}

Result<> copy_for_mapper(const Path& path, const Path& copy) {
  std::error_code error;
  if (!exists(path, error)) return torvane::fail("there is no database " + torvane::shown(path));
  TRY(lend_database(copy));
  auto database = TRY(open(copy));
  {
    auto attach = TRY(database.query("ATTACH ? AS source"));
    attach.bind(1, path.native());
    TRY(attach.next());
  }
  return database.execute(R"(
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
