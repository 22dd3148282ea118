// What COLMAP has found in the pictures: is it complete, and how much is it?
#pragma once

#include <map>

#include "base/cancel_token.h"
#include "reconstruction/mapping/name_list.h"

namespace torvane::reconstruction {

// COLMAP's database has a camera, keypoints and their descriptors for every one of these images.
// The failure says how many lack them, with some examples.
Result<> validate_feature_database(const Path& database, const NameSet& images,
                                   const CancelToken& cancel);

// The camera of those among these images that the database already has. Nothing when it has none of
// them, or doesn't exist.
Result<std::optional<uint32_t>> find_begun_camera(const Path& database, const NameSet& images);

// The camera of every image in the database, by the image's name.
Result<std::map<std::string, uint32_t, std::less<>>> read_image_cameras(const Path& database);

// COLMAP gives the one camera of photos the focal length that the first of them states, and relies
// on it however absurd it is. Afterwards it has what the photos usually state, or COLMAP's guess
// for photos that state nothing.
Result<> correct_focal_length(const Path& database, const Path& images, const NameSet& names,
                              const CancelToken& cancel);

// Gives the database's cameras the lenses that a model has found out since. Pictures that join them
// are compared with these.
Result<> take_over_lenses(const Path& database, const Path& model);

// The next matcher looks at all pairs of pictures again, and begins with the matches that they had.
Result<> forget_verified_matches(const Path& database);

// How much the mapper has to work on.
struct DatabaseTotals {
  uint64_t images = 0;
  uint64_t keypoints = 0;
  uint64_t verified_matches = 0;  // that fit one view from two places
};
Result<DatabaseTotals> read_database_totals(const Path& database);

}  // namespace torvane::reconstruction
