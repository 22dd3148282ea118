// The colour of a splat depends on the direction it is seen from. When the splat is turned, its
// spherical-harmonic coefficients are turned with it.
#pragma once

#include <array>

#include "reconstruction/rotation.h"

namespace torvane::reconstruction {

struct HarmonicsRotation {
  std::array<std::array<double, 3>, 3> band1;
  std::array<std::array<double, 5>, 5> band2;
  std::array<std::array<double, 7>, 7> band3;

  explicit HarmonicsRotation(const Matrix3& rotation);

  // The 3, 8 or 15 coefficients of one channel above the constant one, band after band.
  void apply(double* coefficients, size_t count) const;
};

}  // namespace torvane::reconstruction
