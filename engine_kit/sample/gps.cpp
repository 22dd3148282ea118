#include "gps.h"

#include <numbers>
#include <random>

namespace sample {
namespace {

constexpr double kLatitude = 48.2, kLongitude = 11.5, kAltitude = 520;

// On the ellipsoid of WGS 84.
GpsFix fix_at(Vector metres, double error) {
  constexpr double kRadius = 6378137, kEccentricity = 0.00669437999;  // squared
  constexpr double kDegree = std::numbers::pi / 180;
  const double sine = std::sin(kLatitude * kDegree);
  const double flat = 1 - kEccentricity * sine * sine;
  const double east_radius = kRadius / std::sqrt(flat) + kAltitude;
  const double north_radius = kRadius * (1 - kEccentricity) / std::pow(flat, 1.5) + kAltitude;
  return {
      .latitude = kLatitude + metres.y / north_radius / kDegree,
      .longitude = kLongitude + metres.x / (east_radius * std::cos(kLatitude * kDegree)) / kDegree,
      .altitude = kAltitude + metres.z,
      .error = error};
}

}  // namespace

std::vector<std::optional<GpsFix>> gps_fixes(const std::vector<Vector>& positions,
                                             GpsErrors errors) {
  // Most of the error is the same for photos taken one after another.
  constexpr Vector kShift{2.6f, -1.9f, 4.5f};
  constexpr double kStated = 4.5;
  std::mt19937 random(1);
  std::normal_distribution<float> sideways(0, 1.2f), upwards(0, 2);
  std::vector<std::optional<GpsFix>> fixes;
  for (size_t i = 0; i < positions.size(); ++i) {
    Vector place = errors == GpsErrors::kEqual ? positions[0] : positions[i];
    if (errors == GpsErrors::kLine) place.y = 0.5f * place.x;
    if (errors == GpsErrors::kExact) {
      fixes.push_back(fix_at(place, 0.1));
      continue;
    }
    place = place + kShift;
    if (errors != GpsErrors::kEqual && errors != GpsErrors::kLine) {
      const float east = sideways(random), north = sideways(random);
      place = place + Vector{east, north, upwards(random)};
    }
    if (errors == GpsErrors::kOutlier && i == positions.size() / 2)
      place = place + Vector{2400, 900, 0};
    fixes.push_back(fix_at(place, kStated));
    if (errors == GpsErrors::kGaps && i % 3 == 1) fixes.back().reset();
  }
  return fixes;
}

}  // namespace sample
