#pragma once

#include "base/cancel_token.h"
#include "reconstruction/mapping/name_list.h"

namespace torvane::reconstruction {

// COLMAP's database has a camera, keypoints and their descriptors for every one of these images.
// The failure says how many lack them, with some examples.
Result<> validate_feature_database(const Path& database, const NameSet& images,
                                   const CancelToken& cancel);

Result<uint64_t> count_database_images(const Path& database);

}  // namespace torvane::reconstruction
