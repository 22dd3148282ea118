// Where the user has placed a finished model, as the viewer shows it: scaled, then turned about the
// fixed x, y and z axes in this order, then moved.
#pragma once

#include <array>

#include "base/result.h"
#include "json/record.h"

namespace torvane::reconstruction {

struct GaussianTransform {
  std::array<double, 3> position{};
  std::array<double, 3> rotation{};  // degrees
  double scale = 1;

  bool operator==(const GaussianTransform&) const = default;
  static const json::Type& json();
};

// All numbers finite, and the scale from 0.001 to 10000.
Result<> validate_gaussian_transform(const GaussianTransform& transform);

}  // namespace torvane::reconstruction
