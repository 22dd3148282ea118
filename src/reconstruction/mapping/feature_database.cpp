#include "reconstruction/mapping/feature_database.h"

#include <cmath>
#include <cstring>
#include <ranges>

#include "base/text.h"
#include "media/photos/focal_length.h"
#include "platform/files.h"
#include "reconstruction/colmap/database.h"
#include "reconstruction/colmap/model_reader.h"

namespace torvane::reconstruction {
namespace {

constexpr std::string_view kQuery =
    "SELECT images.name,cameras.camera_id,"
    "keypoints.rows,keypoints.cols,length(keypoints.data),"
    "descriptors.rows,descriptors.cols,length(descriptors.data) FROM images "
    "LEFT JOIN cameras ON cameras.camera_id=images.camera_id "
    "LEFT JOIN keypoints ON keypoints.image_id=images.image_id "
    "LEFT JOIN descriptors ON descriptors.image_id=images.image_id";

// A matrix as COLMAP keeps it: rows and columns beside the bytes.
bool holds(const SqliteQuery& row, int first_column, int64_t element_size) {
  const auto rows = row.integer(first_column), columns = row.integer(first_column + 1);
  if (!rows || !columns || *rows < 0) return false;
  int64_t size = 0;
  return !__builtin_mul_overflow(*rows, *columns * element_size, &size) &&
         row.integer(first_column + 2).value_or(0) == size;
}

// What the row of an image lacks.
std::string_view problem(const SqliteQuery& row) {
  if (row.integer(1).value_or(0) <= 0) return "camera missing";
  const bool known_form = is_keypoint_width(row.integer(3).value_or(0)) && row.integer(6) == 128;
  const bool valid = known_form && holds(row, 2, sizeof(float)) && holds(row, 5, 1) &&
                     row.integer(2) == row.integer(5);
  return valid ? "" : "features missing or invalid";
}

Result<> validate(const Path& database, const NameSet& images, const CancelToken& cancel) {
  std::map<std::string_view, std::string_view> problems;
  for (const std::string& image : images) problems.emplace(image, "image missing");
  const auto connection = TRY(ColmapDatabase::open_immutable(database));
  auto row = TRY(connection.query(kQuery));
  while (TRY(row.next())) {
    TRY(cancel.check());
    const auto image = problems.find(TRY(row.text(0)));
    if (image == problems.end()) continue;
    image->second = problem(row.values());
    if (image->second.empty()) problems.erase(image);
  }
  if (problems.empty()) return {};

  std::vector<std::string> samples;
  for (const auto& [image, reason] : problems | std::views::take(5))
    samples.push_back(fmt::format("{}: {}", first_characters(image, 96), reason));
  return fail(fmt::format(
      "expected images={}, incomplete images={}; samples=[{}]. Inspect the feature extraction log "
      "for skipped-image errors.",
      images.size(), problems.size(), join(samples, "; ")));
}

Result<uint64_t> read_number(const ColmapDatabase& database, std::string_view sql) {
  auto row = TRY(database.query(sql));
  TRY(row.next());
  return row.number<uint64_t>(0);
}

}  // namespace

Result<> validate_feature_database(const Path& database, const NameSet& images,
                                   const CancelToken& cancel) {
  TRY(cancel.check());
  const auto valid = validate(database, images, cancel);
  if (valid || valid.error().is_cancelled()) return valid;
  return fail("COLMAP feature_extractor database validation failed: " + valid.error().detail());
}

Result<std::optional<uint32_t>> find_begun_camera(const Path& database, const NameSet& images) {
  if (!platform::path_exists(database)) return std::nullopt;
  const auto connection = TRY(ColmapDatabase::open_immutable(database));
  auto row = TRY(connection.query("SELECT name,camera_id FROM images ORDER BY image_id"));
  while (TRY(row.next()))
    if (images.contains(TRY(row.text(0)))) return TRY(row.number<uint32_t>(1));
  return std::nullopt;
}

Result<std::map<std::string, uint32_t, std::less<>>> read_image_cameras(const Path& database) {
  const auto connection = TRY(ColmapDatabase::open_immutable(database));
  auto row = TRY(connection.query("SELECT name,camera_id FROM images"));
  std::map<std::string, uint32_t, std::less<>> cameras;
  while (TRY(row.next())) {
    const uint32_t camera = TRY(row.number<uint32_t>(1));
    cameras.emplace(TRY(row.text(0)), camera);
  }
  return cameras;
}

Result<> correct_focal_length(const Path& database, const Path& images, const NameSet& names,
                              const CancelToken& cancel) {
  const auto id = TRY(find_begun_camera(database, names));
  if (!id) return {};
  const auto connection = TRY(map_colmap_database_error(SqliteDatabase::open_writable(database)));
  auto camera = TRY(map_colmap_database_error(
      connection.query("SELECT width,height,params FROM cameras WHERE camera_id=?")));
  camera.bind(1, *id);
  TRY(map_colmap_database_error(camera.next()));
  const auto width = TRY(map_colmap_database_error(camera.checked_number<uint32_t>(0)));
  const auto height = TRY(map_colmap_database_error(camera.checked_number<uint32_t>(1)));
  std::string params(camera.bytes(2).value_or(""));
  double focal = 0;
  if (params.size() < sizeof(focal)) return {};
  std::memcpy(&focal, params.data(), sizeof(focal));

  std::vector<Path> photos;
  for (const std::string& name : names) photos.push_back(images / name);
  const auto usual = TRY(media::usual_focal_length(photos, cancel));
  const bool is_sound = usual ? std::abs(focal / *usual - 1) < 0.1
                              : media::is_possible_focal_length(focal, {width, height});
  if (is_sound) return {};

  constexpr double kGuess = 1.2;  // COLMAP's
  focal = usual.value_or(kGuess * std::max(width, height));
  std::memcpy(params.data(), &focal, sizeof(focal));
  auto update = TRY(map_colmap_database_error(connection.query(
      "UPDATE cameras SET params=CAST(? AS BLOB),prior_focal_length=? WHERE camera_id=?")));
  update.bind(1, params);
  update.bind(2, usual.has_value());
  update.bind(3, *id);
  TRY(map_colmap_database_error(update.next()));
  return {};
}

Result<> take_over_lenses(const Path& database, const Path& model) {
  const auto cameras = TRY(read_colmap_cameras(model));
  const auto connection = TRY(map_colmap_database_error(SqliteDatabase::open_writable(database)));
  TRY(map_colmap_database_error(connection.execute("BEGIN")));
  auto update = TRY(map_colmap_database_error(
      connection.query("UPDATE cameras SET params=CAST(? AS BLOB) WHERE camera_id=?")));
  for (const ColmapCameraRecord& camera : cameras) {
    update.bind(1, {reinterpret_cast<const char*>(camera.params.data()),
                    camera.params.size() * sizeof(double)});
    update.bind(2, camera.camera_id);
    TRY(map_colmap_database_error(update.next()));
  }
  return map_colmap_database_error(connection.execute("COMMIT"));
}

Result<> forget_verified_matches(const Path& database) {
  const auto connection = TRY(map_colmap_database_error(SqliteDatabase::open_writable(database)));
  return map_colmap_database_error(connection.execute("DELETE FROM two_view_geometries"));
}

Result<DatabaseTotals> read_database_totals(const Path& database) {
  const auto connection = TRY(ColmapDatabase::open_immutable(database));
  DatabaseTotals totals;
  totals.images = TRY(read_number(connection, "SELECT COUNT(*) FROM images"));
  totals.keypoints = TRY(read_number(connection, "SELECT COALESCE(SUM(rows), 0) FROM keypoints"));
  totals.verified_matches =
      TRY(read_number(connection, "SELECT COALESCE(SUM(rows), 0) FROM two_view_geometries"));
  return totals;
}

}  // namespace torvane::reconstruction
