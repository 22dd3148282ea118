// Where photos were taken, in metres: the form in which COLMAP aligns a model to the earth.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "media/photos/gps_fix.h"
#include "reconstruction/rotation.h"

namespace torvane::reconstruction {

// East, north and up of the reference, on the plane that touches the earth there (WGS84). An
// unknown altitude counts as 0.
std::vector<Point> geodetic_to_local_enu(const media::GpsFix& reference,
                                         std::span<const media::GpsFix> fixes);

// The rotation in a similarity: its first three rows are scale · rotation, with the translation as
// fourth column.
Matrix3 rotation_from_similarity(const std::array<double, 16>& similarity, double scale);

}  // namespace torvane::reconstruction
