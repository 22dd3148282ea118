// What a COLMAP database holds, as identities: equal content gives equal ones, however SQLite has
// arranged the file. They tell whether extracted features and their matches can be used again.
#pragma once

#include <map>

#include "base/sha256.h"
#include "platform/files.h"
#include "reconstruction/colmap/database.h"

namespace torvane::reconstruction {

struct DatabaseImage {
  int64_t image_id = 0;
  int64_t camera_id = 0;
  bool operator==(const DatabaseImage&) const = default;
};

enum class DatabasePart { kFeatures, kMatches };

struct ColmapDatabaseFingerprint {
  std::string features_fingerprint;  // cameras' ids, images, keypoints, descriptors
  // All that, the matches and what was found out with them. Empty where only features were asked
  // for.
  std::string matches_fingerprint;
  std::map<std::string, DatabaseImage, std::less<>> images_by_name;
  uint64_t total_matches = 0;

  uint64_t image_count() const { return images_by_name.size(); }
};

// Every image must have its camera, keypoints and descriptors, and every match must lead to
// keypoints; anything else is an artifact_unavailable_error(). Memory grows with the number of
// images, not with their features.
Result<ColmapDatabaseFingerprint> fingerprint_colmap_database(
    const ColmapDatabase& database, const CancelToken& cancel = {},
    DatabasePart upto = DatabasePart::kMatches);

// Of the row that the query is at: equal values of different kinds differ.
Result<> hash_database_value(const SqliteQuery& row, int column, Sha256& digest);

// The fingerprint of a file that others may touch. Changes that are pending or come meanwhile fail
// as "would block". The latest one is remembered while its file is still the same.
Result<ColmapDatabaseFingerprint> fingerprint_colmap_database_stable(
    const Path& database, const CancelToken& cancel = {},
    DatabasePart upto = DatabasePart::kMatches);

}  // namespace torvane::reconstruction
