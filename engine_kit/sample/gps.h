// What a phone believes of its place.
#pragma once

#include <optional>
#include <vector>

#include "photo_file.h"

namespace sample {

enum class GpsErrors {
  kExact,
  kPhone,    // a few metres; the rest also have these
  kEqual,    // it never noticed that it moved
  kOutlier,  // one photo lies far away
  kGaps,     // every third photo has no position
  kLine,     // all on one straight line
};

// Positions are metres east, north and up of the scene's middle.
std::vector<std::optional<GpsFix>> gps_fixes(const std::vector<Vector>& positions,
                                             GpsErrors errors);

}  // namespace sample
