// Where the user has placed a finished model, as the viewer shows it: scaled, then turned about the
// fixed x, y and z axes in this order, then moved. The viewer shows files turned by a half-turn
// about z, so a placement has another form for the file's own coordinates.
#pragma once

#include <array>

#include "base/result.h"
#include "json/record.h"
#include "reconstruction/rotation.h"

namespace torvane::reconstruction {

struct GaussianTransform {
  Point position{};
  std::array<double, 3> rotation{};  // degrees
  double scale = 1;

  bool operator==(const GaussianTransform&) const = default;
  static const json::Type& json();
};

// All numbers finite, and the scale from 0.001 to 10000.
Result<> validate_gaussian_transform(const GaussianTransform& transform);

struct FileFrameTransform {
  Point position{};
  Quaternion rotation{0, 0, 0, 1};
  double scale = 1;
};
FileFrameTransform to_file_frame_transform(const GaussianTransform& transform);

// The placement that takes each point x of the file to scale · rotation · x + translation.
GaussianTransform from_file_frame(const Matrix3& rotation, double scale, const Point& translation);

}  // namespace torvane::reconstruction
