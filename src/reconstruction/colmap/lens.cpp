#include "reconstruction/colmap/lens.h"

#include <cmath>
#include <tuple>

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
      lens.k_ = {p[0]};
      return lens;
    case kRadialFisheye:
      lens.bend_ = Bend::kFisheye;
      [[fallthrough]];
    case kRadial:
      lens.k_ = {p[0], p[1]};
      return lens;
    case kOpenCv:
      lens.k_ = {p[0], p[1]};
      std::tie(lens.p1_, lens.p2_) = std::pair(p[2], p[3]);
      return lens;
    case kFullOpenCv:
      lens.k_ = {p[0], p[1], p[4]};
      lens.k4_ = {p[5], p[6], p[7]};
      std::tie(lens.p1_, lens.p2_) = std::pair(p[2], p[3]);
      return lens;
    case kOpenCvFisheye:
      lens.bend_ = Bend::kFisheye;
      lens.k_ = {p[0], p[1], p[2], p[3]};
      return lens;
    case kThinPrismFisheye:
      lens.bend_ = Bend::kFisheye;
      lens.k_ = {p[0], p[1], p[4], p[5]};
      std::tie(lens.p1_, lens.p2_) = std::pair(p[2], p[3]);
      std::tie(lens.sx1_, lens.sy1_) = std::pair(p[6], p[7]);
      return lens;
    case kFov:
      lens.bend_ = Bend::kFieldOfView;
      lens.omega_ = p[0];
      return lens;
    default:
      return std::nullopt;
  }
}

std::array<double, 2> Lens::project(double x, double y) const {
  const double radius = std::hypot(x, y);
  if (bend_ != Bend::kNone && radius > 1e-12) {
    // A field of view of nearly 0 bends nothing.
    const double half = std::tan(omega_ / 2);
    const double bent = bend_ == Bend::kFisheye ? std::atan(radius)
                        : std::abs(half) > 1e-6 ? std::atan(2 * radius * half) / omega_
                                                : radius;
    x *= bent / radius;
    y *= bent / radius;
  }
  const double r2 = x * x + y * y, factor = radial_distortion(std::sqrt(r2));
  const double moved_x = x * factor + 2 * p1_ * x * y + p2_ * (r2 + 2 * x * x) + sx1_ * r2;
  const double moved_y = y * factor + 2 * p2_ * x * y + p1_ * (r2 + 2 * y * y) + sy1_ * r2;
  return {focal_x_ * moved_x + center_x_, focal_y_ * moved_y + center_y_};
}

double Lens::radial_distortion(double radius) const {
  const double r2 = radius * radius;
  const auto& [k1, k2, k3, last] = k_;
  const auto& [k4, k5, k6] = k4_;
  return (1 + r2 * (k1 + r2 * (k2 + r2 * (k3 + r2 * last)))) /
         (1 + r2 * (k4 + r2 * (k5 + r2 * k6)));
}

}  // namespace torvane::reconstruction
