// What COLMAP's database says of where images were taken. "spatial_matcher" compares images that
// are near each other by it, and "pose_prior_mapper" places the model by it.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/paths.h"
#include "base/result.h"
#include "reconstruction/rotation.h"

namespace torvane::reconstruction {

struct PositionPrior {
  std::string image;  // its name
  Point position{};   // metres east, north and up of any place
  double horizontal_std = 0, vertical_std = 0;
};

// In place of all that are there. Images that the database doesn't have are passed over; the answer
// is how many were not.
Result<uint64_t> write_position_priors(const Path& database,
                                       const std::vector<PositionPrior>& priors);

}  // namespace torvane::reconstruction
