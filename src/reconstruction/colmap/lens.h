// Where a lens draws what stands before it.
#pragma once

#include <array>
#include <optional>

#include "reconstruction/colmap/camera.h"

namespace torvane::reconstruction {

class Lens {
 public:
  // Nothing for a camera whose distortion is not known here.
  static std::optional<Lens> of(const ColmapCameraRecord& camera);

  // The place in the picture, in pixels, of what is seen in the direction (x, y, 1).
  std::array<double, 2> project(double x, double y) const;

  // What the lens multiplies this distance from the principal point with, in focal lengths.
  double radial_distortion(double radius) const;

 private:
  // All models are cases of one: the ray may first be bent as by a fisheye or a wide-angle lens,
  // then come the radial, the tangential and the thin prism distortion. The coefficients have the
  // names that COLMAP gives them.
  enum class Bend { kNone, kFisheye, kFieldOfView } bend_ = Bend::kNone;
  double focal_x_ = 0, focal_y_ = 0, center_x_ = 0, center_y_ = 0;
  double omega_ = 0;               // of the field of view
  std::array<double, 4> k_ = {};   // k1 to k4, of the squared radius, its square ...
  std::array<double, 3> k4_ = {};  // k4 to k6 of FULL_OPENCV, which stand in the denominator
  double p1_ = 0, p2_ = 0, sx1_ = 0, sy1_ = 0;
};

}  // namespace torvane::reconstruction
