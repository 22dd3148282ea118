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

 private:
  // All models are cases of one: the ray may first be bent as by a fisheye or a wide-angle lens,
  // then it is stretched by a quotient of two polynomials of the squared radius and moved by a
  // tilted lens and thin prisms.
  enum class Bend { kNone, kFisheye, kFieldOfView } bend_ = Bend::kNone;
  double focal_x_ = 0, focal_y_ = 0, center_x_ = 0, center_y_ = 0;
  double field_of_view_ = 0;
  std::array<double, 4> stretch_ = {};   // of the squared radius, its square ...
  std::array<double, 3> compress_ = {};  // the same in the denominator
  std::array<double, 2> tilt_ = {}, prism_ = {};
};

}  // namespace torvane::reconstruction
