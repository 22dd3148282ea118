// COLMAP 4's database for a sparse model, as far as it is read here.
#pragma once

#include "reconstruction/colmap/database.h"
#include "reconstruction/colmap/test_model.h"

namespace torvane::reconstruction {

inline std::string hex_of(const auto& values) {
  std::string text;
  for (const char byte : std::string_view(reinterpret_cast<const char*>(values.data()),
                                          values.size() * sizeof(values[0])))
    text += fmt::format("{:02x}", static_cast<uint8_t>(byte));
  return "x'" + text + "'";
}

inline constexpr const char* kTables =
    "CREATE TABLE cameras(camera_id INTEGER PRIMARY KEY, model INTEGER, width INTEGER,"
    " height INTEGER);"
    "CREATE TABLE images(image_id INTEGER PRIMARY KEY, name TEXT UNIQUE, camera_id INTEGER);"
    "CREATE TABLE keypoints(image_id INTEGER PRIMARY KEY, rows INTEGER, cols INTEGER, data BLOB);"
    "CREATE TABLE descriptors(image_id INTEGER PRIMARY KEY, rows INTEGER, cols INTEGER, data BLOB);"
    "CREATE TABLE matches(pair_id INTEGER PRIMARY KEY, rows INTEGER, cols INTEGER, data BLOB);"
    "CREATE TABLE two_view_geometries(pair_id INTEGER PRIMARY KEY, rows INTEGER, cols INTEGER,"
    " data BLOB, config INTEGER);";
inline constexpr const char* kFrameTables =
    "CREATE TABLE rigs(rig_id INTEGER PRIMARY KEY, ref_sensor_id INTEGER, ref_sensor_type INTEGER);"
    "CREATE TABLE rig_sensors(rig_id INTEGER, sensor_id INTEGER, sensor_type INTEGER);"
    "CREATE TABLE frames(frame_id INTEGER PRIMARY KEY, rig_id INTEGER);"
    "CREATE TABLE frame_data(frame_id INTEGER, data_id INTEGER, sensor_id INTEGER,"
    " sensor_type INTEGER);";

inline void change_database(const Path& path, const std::string& sql) {
  const auto done = SqliteDatabase::open_writable(path).value().execute(sql);
  ASSERT_TRUE(done) << done.error().text();
}

// Every keypoint is an observation; the first two images match in their first keypoints.
inline void write_database(const ColmapSparseModel& model, const Path& path) {
  ASSERT_TRUE(platform::remove_file(path));
  std::string sql =
      std::string("BEGIN;") + kTables + kFrameTables + "ALTER TABLE cameras ADD params BLOB;";
  for (const auto& camera : model.cameras)
    sql += fmt::format(
        "INSERT INTO cameras VALUES({0},{1},{2},{3},{4}); INSERT INTO rigs VALUES({0},{0},0);",
        camera.camera_id, static_cast<int>(camera.model_id), camera.width, camera.height,
        hex_of(camera.params));
  for (const auto& image : model.images) {
    std::vector<float> keypoints;
    for (const auto& seen : image.observations) {
      keypoints.push_back(static_cast<float>(seen.x));
      keypoints.push_back(static_cast<float>(seen.y));
    }
    const size_t count = image.observations.size();
    sql += fmt::format(
        "INSERT INTO images VALUES({0},'{1}',{2});"
        "INSERT INTO frames VALUES({0},{2});"
        "INSERT INTO frame_data VALUES({0},{0},{2},0);"
        "INSERT INTO keypoints VALUES({0},{3},2,{4});"
        "INSERT INTO descriptors VALUES({0},{3},128,zeroblob({5}));",
        image.image_id, image.name, image.camera_id, count, hex_of(keypoints), count * 128);
  }
  change_database(path, sql +
                            "INSERT INTO matches VALUES(2147483649,1,2,zeroblob(8));"
                            "INSERT INTO two_view_geometries VALUES(2147483649,1,2,zeroblob(8),2);"
                            "COMMIT");
}

}  // namespace torvane::reconstruction
