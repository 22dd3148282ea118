#include "reconstruction/colmap/database_fingerprint.h"

#include <numeric>
#include <unordered_map>

#include "base/guarded.h"
#include "json/json.h"
#include "reconstruction/colmap/validation_error.h"

namespace torvane::reconstruction {
namespace {

class Fingerprinter {
 public:
  Fingerprinter(const ColmapDatabase& database, const CancelToken& cancel)
      : database_(database), cancel_(cancel) {}

  Result<ColmapDatabaseFingerprint> run(DatabasePart upto) {
    TRY(database_.check_integrity(cancel_));
    TRY(read_images());
    TRY(hash_features());
    if (upto == DatabasePart::kMatches) TRY(hash_matches());
    return std::move(result_);
  }

 private:
  using Step = std::function<Result<>(const ColmapRows&)>;

  // Of all rows.
  Result<> each(std::string_view sql, const Step& step) {
    auto rows = TRY(database_.query(sql));
    while (true) {
      TRY(cancel_.check());
      if (!TRY(rows.next())) return {};
      TRY(step(rows));
    }
  }

  Result<> read_images() {
    std::set<int64_t> cameras, images;
    TRY(each("SELECT camera_id FROM cameras ORDER BY camera_id",
             [&](const ColmapRows& row) -> Result<> {
               if (!cameras.insert(TRY(row.number<int64_t>(0))).second)
                 return artifact_unavailable_error();
               return {};
             }));
    TRY(each("SELECT image_id,name,camera_id FROM images ORDER BY image_id",
             [&](const ColmapRows& row) -> Result<> {
               DatabaseImage image;
               image.image_id = TRY(row.number<int64_t>(0));
               image.camera_id = TRY(row.number<int64_t>(2));
               const std::string_view name = TRY(row.text(1));
               if (image.image_id < 1 || name.empty() || !cameras.contains(image.camera_id) ||
                   !images.insert(image.image_id).second ||
                   !result_.images_by_name.emplace(name, image).second)
                 return artifact_unavailable_error();
               return {};
             }));
    if (images.empty()) return artifact_unavailable_error();
    return {};
  }

  // One row for each image, with its keypoints and descriptors.
  Result<> hash_features() {
    // Rows that name an image twice would multiply each other in the join below.
    for (const char* table : {"keypoints", "descriptors"})
      TRY(each(
          fmt::format("SELECT COUNT(*),COUNT(DISTINCT CAST(image_id AS INTEGER)) FROM {}", table),
          [&](const ColmapRows& row) -> Result<> {
            const uint64_t images = result_.images_by_name.size();
            if (TRY(row.number<uint64_t>(0)) != images || TRY(row.number<uint64_t>(1)) != images)
              return artifact_unavailable_error();
            return {};
          }));

    Sha256 digest;
    digest.add_text("artifact-features-v1");
    auto image = result_.images_by_name.begin();
    const auto hash_image = [&](const ColmapRows& row) -> Result<> {
      if (image == result_.images_by_name.end() || TRY(row.text(0)) != image->first)
        return artifact_unavailable_error();
      const auto keypoints = TRY(row.matrix(1, sizeof(float)));
      const auto descriptors = TRY(row.matrix(4, 1));
      if (!is_keypoint_width(keypoints.cols) || descriptors.cols != 128)
        return artifact_unavailable_error();
      digest.add_number(image->second.image_id);
      digest.add_number(image->second.camera_id);
      digest.add_text(image->first);
      for (const DatabaseMatrix& matrix : {keypoints, descriptors}) {
        digest.add_number(matrix.rows);
        digest.add_number(matrix.cols);
        digest.add(matrix.data);
      }
      keypoint_counts_.emplace(image->second.image_id, keypoints.rows);
      ++image;
      return {};
    };
    // The joins are written so that SQLite goes through the images by name and never has to put
    // features in order.
    TRY(
        each("SELECT i.name,k.rows,k.cols,k.data,d.rows,d.cols,d.data FROM images i "
             "CROSS JOIN keypoints k ON k.image_id=i.image_id "
             "CROSS JOIN descriptors d ON d.image_id=i.image_id ORDER BY i.name COLLATE BINARY",
             hash_image));
    if (image != result_.images_by_name.end()) return artifact_unavailable_error();
    result_.features_fingerprint = digest.hex();
    return {};
  }

  Result<> hash_matches() {
    Sha256 digest;
    digest.add_text("artifact-matches-v1");
    digest.add_text(result_.features_fingerprint);
    TRY(each("SELECT pair_id,rows,cols,data FROM matches ORDER BY pair_id",
             [&](const ColmapRows& row) -> Result<> {
               const auto pair_id = TRY(row.number<int64_t>(0));
               const auto matches = TRY(row.matrix(1, sizeof(uint32_t)));
               const ImagePair pair(pair_id);
               if (pair.first == pair.second || !keypoint_counts_.contains(pair.first) ||
                   !keypoint_counts_.contains(pair.second) || matches.cols != 2)
                 return artifact_unavailable_error();
               result_.total_matches += matches.rows;
               digest.add_number(pair_id);
               digest.add_number(matches.rows);
               digest.add_number(matches.cols);
               digest.add(matches.data);
               return {};
             }));
    return hash_tables(digest.hex());
  }

  // All that a mapper may look at beside the features, whatever columns COLMAP's version has.
  Result<> hash_tables(std::string_view matches_v1) {
    constexpr std::string_view kTag = "artifact-matches-v2:";
    Sha256 digest;
    digest.add_text(kTag);
    digest.add_text(matches_v1);
    for (const char* table : {"cameras", "images", "rigs", "rig_sensors", "frames", "frame_data",
                              "pose_priors", "two_view_geometries"}) {
      digest.add_text(table);
      TRY(hash_table(table, digest));
    }
    result_.matches_fingerprint = std::string(kTag) + digest.hex();
    return {};
  }

  Result<> hash_table(std::string_view table, Sha256& digest) {
    const auto columns = TRY(database_.read_table_columns(table));
    if (columns.empty()) {
      digest.add_text("absent");
      return {};
    }
    if (table == "two_view_geometries") TRY(check_geometries());

    json::Array schema;
    std::vector<size_t> order(columns.size());
    std::iota(order.begin(), order.end(), 1);
    for (const TableColumn& column : columns)
      schema.push_back(json::Array{
          column.name, column.type, column.notnull,
          column.dflt_value ? json::Value(*column.dflt_value) : json::Value(nullptr), column.pk});
    digest.add_text(TRY(json::compact_text(json::Value(std::move(schema)))));

    // By the primary key, else by everything.
    const auto place_in_key = [&](size_t column) { return columns[column - 1].pk; };
    if (std::ranges::any_of(order, place_in_key))
      std::erase_if(order, [&](size_t column) { return place_in_key(column) == 0; });
    std::ranges::stable_sort(order, {}, place_in_key);
    return each(fmt::format("SELECT * FROM \"{}\" ORDER BY {}", table, fmt::join(order, ",")),
                [&](const ColmapRows& row) -> Result<> {
                  digest.add_text("row");
                  for (size_t i = 0; i < columns.size(); ++i)
                    TRY(hash_database_value(row.values(), static_cast<int>(i), digest));
                  return {};
                });
  }

  // Each match leads from a keypoint of the first image to one of the second.
  Result<> check_geometries() {
    return each("SELECT pair_id,rows,cols,data FROM two_view_geometries",
                [&](const ColmapRows& row) -> Result<> {
                  const ImagePair pair(TRY(row.number<int64_t>(0)));
                  const auto matches = TRY(row.matrix(1, sizeof(uint32_t)));
                  const auto first = keypoint_counts_.find(pair.first);
                  const auto second = keypoint_counts_.find(pair.second);
                  const bool known_form =
                      matches.cols == 2 || (matches.rows == 0 && matches.cols == 0);
                  if (first == keypoint_counts_.end() || second == keypoint_counts_.end() ||
                      pair.first >= pair.second || !known_form)
                    return artifact_unavailable_error();
                  for (size_t at = 0; at < matches.data.size(); at += 8) {
                    std::array<uint32_t, 2> match;
                    std::memcpy(match.data(), matches.data.data() + at, sizeof match);
                    if (match[0] >= first->second || match[1] >= second->second)
                      return artifact_unavailable_error();
                  }
                  return {};
                });
  }

  const ColmapDatabase& database_;
  const CancelToken& cancel_;
  ColmapDatabaseFingerprint result_;
  std::unordered_map<int64_t, uint64_t> keypoint_counts_;  // by image id
};

}  // namespace

Result<> hash_database_value(const SqliteQuery& row, int column, Sha256& digest) {
  switch (row.type(column)) {
    case SqliteQuery::Type::kNull:
      digest.add_number('\0');
      return {};
    case SqliteQuery::Type::kInteger:
      digest.add_number('\1');
      digest.add_number(*row.integer(column));
      return {};
    case SqliteQuery::Type::kReal:
      if (!std::isfinite(*row.real(column))) return artifact_unavailable_error();
      digest.add_number('\2');
      digest.add_number(*row.real(column));
      return {};
    case SqliteQuery::Type::kText:
      digest.add_number('\3');
      digest.add_text(*row.text(column));
      return {};
    case SqliteQuery::Type::kBytes:
      digest.add_number('\4');
      digest.add_text(*row.bytes(column));
      return {};
  }
  __builtin_unreachable();
}

Result<ColmapDatabaseFingerprint> fingerprint_colmap_database(const ColmapDatabase& database,
                                                              const CancelToken& cancel,
                                                              DatabasePart upto) {
  return Fingerprinter(database, cancel).run(upto);
}

Result<ColmapDatabaseFingerprint> fingerprint_colmap_database_stable(const Path& database,
                                                                     const CancelToken& cancel,
                                                                     DatabasePart upto) {
  struct Known {
    platform::FileStatus file;
    DatabasePart upto;
    ColmapDatabaseFingerprint fingerprint;
  };
  static Guarded<std::optional<Known>> latest;

  TRY(cancel.check());
  TRY(check_database_sidecars(database));
  const auto before = TRY(platform::file_status(database));
  if (const auto known = latest.hold();
      *known && before.is_untouched_since((*known)->file) && (*known)->upto >= upto)
    return (*known)->fingerprint;

  auto fingerprint =
      TRY(fingerprint_colmap_database(TRY(ColmapDatabase::open_immutable(database)), cancel, upto));
  TRY(cancel.check());
  TRY(check_database_sidecars(database));
  if (!TRY(platform::file_status(database)).is_untouched_since(before))
    return fail(Error::io(IoKind::kWouldBlock, "COLMAP database changed during validation"));
  *latest.hold() = Known{before, upto, fingerprint};
  return fingerprint;
}

}  // namespace torvane::reconstruction
