#include "reconstruction/colmap/geodesy.h"

#include <cmath>
#include <numbers>

namespace torvane::reconstruction {
namespace {

constexpr double kSemiMajorAxis = 6378137, kEccentricitySquared = 0.0066943799901413165;

struct Angles {
  explicit Angles(const media::GpsFix& fix) {
    const double latitude = fix.latitude * std::numbers::pi / 180;
    const double longitude = fix.longitude * std::numbers::pi / 180;
    sin_latitude = std::sin(latitude), cos_latitude = std::cos(latitude);
    sin_longitude = std::sin(longitude), cos_longitude = std::cos(longitude);
  }
  double sin_latitude, cos_latitude, sin_longitude, cos_longitude;
};

// From the middle of the earth.
Point earth_centred(const media::GpsFix& fix) {
  const Angles a(fix);
  const double normal =
      kSemiMajorAxis / std::sqrt(1 - kEccentricitySquared * a.sin_latitude * a.sin_latitude);
  const double height = fix.altitude.value_or(0);
  return {(normal + height) * a.cos_latitude * a.cos_longitude,
          (normal + height) * a.cos_latitude * a.sin_longitude,
          (normal * (1 - kEccentricitySquared) + height) * a.sin_latitude};
}

}  // namespace

std::vector<Point> geodetic_to_local_enu(const media::GpsFix& reference,
                                         std::span<const media::GpsFix> fixes) {
  const Angles a(reference);
  const Point origin = earth_centred(reference);
  std::vector<Point> positions;
  for (const media::GpsFix& fix : fixes) {
    const Point place = earth_centred(fix);
    const double x = place[0] - origin[0], y = place[1] - origin[1], z = place[2] - origin[2];
    const double outward = a.cos_longitude * x + a.sin_longitude * y;
    positions.push_back({a.cos_longitude * y - a.sin_longitude * x,
                         a.cos_latitude * z - a.sin_latitude * outward,
                         a.cos_latitude * outward + a.sin_latitude * z});
  }
  return positions;
}

Matrix3 rotation_from_similarity(const std::array<double, 16>& similarity, double scale) {
  Matrix3 rotation;
  for (size_t row = 0; row < 3; ++row)
    for (size_t column = 0; column < 3; ++column)
      rotation[row][column] = similarity[4 * row + column] / scale;
  return rotation;
}

}  // namespace torvane::reconstruction
