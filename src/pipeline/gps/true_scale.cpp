#include "pipeline/gps/true_scale.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "reconstruction/colmap/geodesy.h"

namespace torvane::pipeline {
namespace {

using reconstruction::CameraCentres;
using reconstruction::Point;

constexpr size_t kFewestPlaces = 5;
constexpr double kLeastExtent = 5;  // metres
// So far from the origin, up is another direction, and splats lose their last millimetres.
constexpr double kFarOff = 10'000;

std::vector<GpsRecord> with_altitude(const std::vector<GpsRecord>& records) {
  std::vector<GpsRecord> found;
  std::ranges::copy_if(records, std::back_inserter(found),
                       [](const GpsRecord& record) { return record.fix.altitude.has_value(); });
  return found;
}

// Of an even number the larger one.
double median_error(const std::vector<GpsRecord>& records) {
  std::vector<double> errors;
  for (const GpsRecord& record : records) errors.push_back(record.fix.horizontal_std);
  const auto middle = errors.begin() + errors.size() / 2;
  std::ranges::nth_element(errors, middle);
  return *middle;
}

double range(const std::vector<Point>& positions, size_t axis) {
  const auto along = [=](const Point& position) { return position[axis]; };
  const auto [least, most] = std::ranges::minmax(positions, {}, along);
  return most[axis] - least[axis];
}

// Much wider than the positions err.
bool is_wide_enough(const std::vector<GpsRecord>& records, const std::vector<Point>& positions) {
  const double extent = std::max(range(positions, 0), range(positions, 1));
  return extent >= std::max(3 * median_error(records), kLeastExtent);
}

size_t count_places(const std::vector<Point>& positions) {
  std::set<std::pair<double, double>> centimetres;
  for (const auto& [east, north, up] : positions)
    centimetres.emplace(std::round(east * 100), std::round(north * 100));
  return centimetres.size();
}

// The spread across the line that fits the positions best is nothing against the one along it.
bool lie_on_one_line(const std::vector<Point>& positions) {
  double mean_east = 0, mean_north = 0;
  for (const auto& [east, north, up] : positions) {
    mean_east += east / positions.size();
    mean_north += north / positions.size();
  }
  double xx = 0, yy = 0, xy = 0;
  for (const auto& [east, north, up] : positions) {
    const double x = east - mean_east, y = north - mean_north;
    xx += x * x;
    yy += y * y;
    xy += x * y;
  }
  const double along = (xx + yy + std::sqrt(4 * xy * xy + (xx - yy) * (xx - yy))) / 2;
  return !(along > 0 && (xx + yy - along) / along >= 0.01);
}

bool agrees(const Point& camera, const Point& position, const media::GpsFix& fix) {
  const double east = camera[0] - position[0], north = camera[1] - position[1],
               up = camera[2] - position[2];
  const double distance =
      (east * east + north * north) / (fix.horizontal_std * fix.horizontal_std) +
      up * up / (fix.vertical_std * fix.vertical_std);
  return distance <= 9;
}

}  // namespace

std::optional<media::GpsFix> choose_gps_origin(const std::optional<media::GpsFix>& given,
                                               const std::vector<GpsRecord>& records) {
  if (given || records.empty()) return given;
  std::vector<GpsRecord> usable = with_altitude(records);
  if (usable.empty()) usable = records;
  const auto is_near = [](const Point& place) {
    return std::hypot(place[0], place[1], place[2]) < kFarOff;
  };
  for (const GpsRecord& record : usable) {
    const auto near = std::ranges::count_if(local_positions(usable, record.fix), is_near);
    if (static_cast<size_t>(2 * near) > usable.size()) return record.fix;
  }
  return usable.front().fix;
}

std::vector<Point> local_positions(const std::vector<GpsRecord>& records,
                                   const media::GpsFix& origin) {
  std::vector<media::GpsFix> fixes;
  for (const GpsRecord& record : records) fixes.push_back(record.fix);
  return reconstruction::geodetic_to_local_enu(origin, fixes);
}

bool has_sufficient_gps_geometry(const std::vector<GpsRecord>& records,
                                 const media::GpsFix& origin) {
  return records.size() >= 2 && is_wide_enough(records, local_positions(records, origin));
}

bool has_metric_gps_reference(const std::vector<GpsRecord>& records, const media::GpsFix& origin) {
  const std::vector<GpsRecord> usable = with_altitude(records);
  if (usable.size() < kFewestPlaces) return false;
  const std::vector<Point> positions = local_positions(usable, origin);
  return count_places(positions) >= kFewestPlaces && !lie_on_one_line(positions) &&
         is_wide_enough(usable, positions);
}

bool gps_alignment_is_consistent(const CameraCentres& cameras,
                                 const std::vector<GpsRecord>& records,
                                 const media::GpsFix& origin) {
  const std::vector<GpsRecord> usable = with_altitude(records);
  const std::vector<Point> positions = local_positions(usable, origin);
  std::vector<GpsRecord> agreeing;
  std::vector<Point> placed;  // their cameras
  for (size_t i = 0; i < usable.size(); ++i) {
    const auto camera = cameras.find(usable[i].name);
    if (camera == cameras.end() || !agrees(camera->second, positions[i], usable[i].fix)) continue;
    agreeing.push_back(usable[i]);
    placed.push_back(camera->second);
  }
  return agreeing.size() >= 0.8 * usable.size() && has_metric_gps_reference(agreeing, origin) &&
         is_wide_enough(agreeing, placed);
}

bool transformed_centres_differ(const CameraCentres& before, const CameraCentres& after,
                                const reconstruction::Similarity& similarity) {
  return !std::ranges::all_of(before, [&](const auto& camera) {
    const auto moved = after.find(camera.first);
    if (moved == after.end()) return false;
    const Point expected = similarity.apply(camera.second);
    for (size_t axis = 0; axis < 3; ++axis) {
      const double difference = std::abs(moved->second[axis] - expected[axis]);
      if (!(difference <= std::max(std::abs(expected[axis]), 1.0) * 1e-5)) return false;
    }
    return true;
  });
}

}  // namespace torvane::pipeline
