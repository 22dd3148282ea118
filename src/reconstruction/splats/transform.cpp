#include "reconstruction/splats/transform.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/numbers.h"

namespace torvane::reconstruction {

JSON_RECORD(GaussianTransform, required("position", &GaussianTransform::position).also("p"),
            required("rotation", &GaussianTransform::rotation),
            required("scale", &GaussianTransform::scale));

Result<> validate_gaussian_transform(const GaussianTransform& transform) {
  if (!all_finite(transform.position) || !all_finite(transform.rotation) ||
      !std::isfinite(transform.scale))
    return fail("Transform 包含无效数值");
  if (transform.scale < 0.001 || transform.scale > 10000)
    return fail("Uniform Scale 必须位于 0.001–10000 之间");
  return {};
}

FileFrameTransform to_file_frame_transform(const GaussianTransform& transform) {
  Quaternion turn{0, 0, 0, 1};
  for (size_t axis = 0; axis < 3; ++axis) {
    const double half = transform.rotation[axis] * (std::numbers::pi / 360);
    Quaternion about_axis{0, 0, 0, std::cos(half)};
    about_axis[axis] = std::sin(half);
    turn = multiply(about_axis, turn);
  }
  // Not exactly 0: saved models were made with this half-turn.
  const double w = std::cos(std::numbers::pi / 2);
  const Quaternion to_file{0, 0, -1, w}, to_viewer{0, 0, 1, w};
  const auto& [x, y, z] = transform.position;
  const Quaternion moved = multiply(multiply(to_file, {x, y, z, 0}), to_viewer);
  return {
      .position = {moved[0], moved[1], moved[2]},
      .rotation = normalized(multiply(normalized(multiply(to_file, normalized(turn))), to_viewer)),
      .scale = transform.scale};
}

GaussianTransform from_file_frame(const Matrix3& rotation, double scale, const Point& translation) {
  // The half-turn about z reverses the turns about x and y.
  const double pitch = std::asin(std::clamp(rotation[2][0], -1.0, 1.0));
  double roll, yaw = 0;
  if (std::abs(std::cos(pitch)) > 1e-7) {
    roll = std::atan2(-rotation[2][1], rotation[2][2]);
    yaw = std::atan2(rotation[1][0], rotation[0][0]);
  } else {
    roll = std::atan2(rotation[1][2], rotation[1][1]);
  }
  constexpr double kDegrees = 180 / std::numbers::pi;
  return {.position = {-translation[0], -translation[1], translation[2]},
          .rotation = {roll * kDegrees, pitch * kDegrees, yaw * kDegrees},
          .scale = scale};
}

}  // namespace torvane::reconstruction
