#include "reconstruction/mapping/feature_database.h"

#include "base/sqlite.h"
#include "base/text.h"
#include "reconstruction/colmap/database.h"

namespace torvane::reconstruction {
namespace {

constexpr std::string_view kQuery =
    "SELECT images.image_id,cameras.camera_id,"
    "keypoints.rows,keypoints.cols,length(keypoints.data),"
    "descriptors.rows,descriptors.cols,length(descriptors.data) FROM images "
    "LEFT JOIN cameras ON cameras.camera_id=images.camera_id "
    "LEFT JOIN keypoints ON keypoints.image_id=images.image_id "
    "LEFT JOIN descriptors ON descriptors.image_id=images.image_id WHERE images.name=?1";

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
  if (row.integer(0).value_or(0) <= 0 || row.integer(1).value_or(0) <= 0) return "camera missing";
  const bool known_form = is_keypoint_width(row.integer(3).value_or(0)) && row.integer(6) == 128;
  const bool valid = known_form && holds(row, 2, sizeof(float)) && holds(row, 5, 1) &&
                     row.integer(2) == row.integer(5);
  return valid ? "" : "features missing or invalid";
}

Result<> validate(const Path& database, const NameSet& images, const CancelToken& cancel) {
  const auto connection = TRY(SqliteDatabase::open_read_only(database));
  auto row = TRY(connection.query(kQuery));
  size_t incomplete = 0;
  std::vector<std::string> samples;
  for (const std::string& image : images) {
    TRY(cancel.check());
    row.bind(1, image);
    const std::string_view reason = TRY(row.next()) ? problem(row) : "image missing";
    if (reason.empty()) continue;
    if (++incomplete <= 5)
      samples.push_back(fmt::format("{}: {}", first_characters(image, 96), reason));
  }
  if (incomplete == 0) return {};
  return fail(fmt::format(
      "expected images={}, incomplete images={}; samples=[{}]. Inspect the feature extraction log "
      "for skipped-image errors.",
      images.size(), incomplete, join(samples, "; ")));
}

}  // namespace

Result<> validate_feature_database(const Path& database, const NameSet& images,
                                   const CancelToken& cancel) {
  TRY(cancel.check());
  const auto valid = validate(database, images, cancel);
  if (valid || valid.error().is_cancelled()) return valid;
  return fail("COLMAP feature_extractor database validation failed: " + valid.error().detail());
}

Result<uint64_t> count_database_images(const Path& database) {
  const auto connection = TRY(SqliteDatabase::open_read_only(database));
  auto row = TRY(connection.query("SELECT COUNT(*) FROM images"));
  TRY(row.next());
  return static_cast<uint64_t>(row.integer(0).value_or(0));
}

}  // namespace torvane::reconstruction
