#include "reconstruction/colmap/lens.h"

#include <cmath>

namespace torvane::reconstruction {

std::optional<Lens> Lens::of(const ColmapCameraRecord& camera) {
  if (camera.is_equirectangular()) return std::nullopt;
  const CameraModelLayout& layout = camera.layout();
  const double* p = camera.params.data();
  Lens lens;
  lens.focal_x_ = p[0];
  lens.focal_y_ = p[layout.focal_count - 1];
  lens.center_x_ = p[layout.focal_count];
  lens.center_y_ = p[layout.focal_count + 1];
  p += layout.distortion_begin();

  using enum ColmapCameraModel;
  switch (camera.model_id) {
    case kSimplePinhole:
    case kPinhole:
      return lens;
    case kSimpleRadialFisheye:
      lens.bend_ = Bend::kFisheye;
      [[fallthrough]];
    case kSimpleRadial:
      lens.stretch_ = {p[0]};
      return lens;
    case kRadialFisheye:
      lens.bend_ = Bend::kFisheye;
      [[fallthrough]];
    case kRadial:
      lens.stretch_ = {p[0], p[1]};
      return lens;
    case kOpenCv:
      lens.stretch_ = {p[0], p[1]};
      lens.tilt_ = {p[2], p[3]};
      return lens;
    case kFullOpenCv:
      lens.stretch_ = {p[0], p[1], p[4]};
      lens.compress_ = {p[5], p[6], p[7]};
      lens.tilt_ = {p[2], p[3]};
      return lens;
    case kOpenCvFisheye:
      lens.bend_ = Bend::kFisheye;
      lens.stretch_ = {p[0], p[1], p[2], p[3]};
      return lens;
    case kThinPrismFisheye:
      lens.bend_ = Bend::kFisheye;
      lens.stretch_ = {p[0], p[1], p[4], p[5]};
      lens.tilt_ = {p[2], p[3]};
      lens.prism_ = {p[6], p[7]};
      return lens;
    case kFov:
      lens.bend_ = Bend::kFieldOfView;
      lens.field_of_view_ = p[0];
      return lens;
    default:
      return std::nullopt;
  }
}

std::array<double, 2> Lens::project(double x, double y) const {
  const double radius = std::hypot(x, y);
  if (bend_ != Bend::kNone && radius > 1e-12) {
    // A field of view of nearly 0 bends nothing.
    const double half = std::tan(field_of_view_ / 2);
    const double bent = bend_ == Bend::kFisheye ? std::atan(radius)
                        : std::abs(half) > 1e-6 ? std::atan(2 * radius * half) / field_of_view_
                                                : radius;
    x *= bent / radius;
    y *= bent / radius;
  }
  const double r2 = x * x + y * y;
  const auto& [k1, k2, k3, k4] = stretch_;
  const auto& [k5, k6, k7] = compress_;
  const double factor =
      (1 + r2 * (k1 + r2 * (k2 + r2 * (k3 + r2 * k4)))) / (1 + r2 * (k5 + r2 * (k6 + r2 * k7)));
  const double moved_x =
      x * factor + 2 * tilt_[0] * x * y + tilt_[1] * (r2 + 2 * x * x) + prism_[0] * r2;
  const double moved_y =
      y * factor + 2 * tilt_[1] * x * y + tilt_[0] * (r2 + 2 * y * y) + prism_[1] * r2;
  return {focal_x_ * moved_x + center_x_, focal_y_ * moved_y + center_y_};
}

}  // namespace torvane::reconstruction
