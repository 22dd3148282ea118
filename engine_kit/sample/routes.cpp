#include "routes.h"

#include <numbers>

namespace sample {
namespace {

constexpr float kFocalLengthIn35mm = 26;
constexpr double kFullTurn = 2 * std::numbers::pi;

float focal_length(Size size) {
  return std::max(size.width, size.height) * kFocalLengthIn35mm / 36;
}

Vector vector(double x, double y, double z) {
  return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)};
}

// The hand is never quite still.
Vector hand_at(double angle) {
  const double radius = 1.75 + 0.12 * std::sin(3 * angle);
  return vector(radius * std::cos(angle), radius * std::sin(angle),
                1.25 + 0.25 * std::sin(2 * angle + 0.5));
}

}  // namespace

Route around_table(double from, double to, Size size) {
  return [=](double share) {
    const double angle = kFullTurn * (from + (to - from) * share);
    return Camera{.position = hand_at(angle),
                  .target = vector(0.03 * std::sin(7 * angle), 0.03 * std::cos(5 * angle),
                                   0.45 + 0.02 * std::sin(11 * angle)),
                  .size = size,
                  .focal_length = focal_length(size)};
  };
}

Route around_table_in_panorama(double from, double to, Size size) {
  return [=](double share) {
    const double angle = kFullTurn * (from + (to - from) * share);
    const Vector position = hand_at(angle);
    return Camera{.position = position,
                  .target = position + vector(-std::sin(angle), std::cos(angle), 0),
                  .size = size};
  };
}

Route along_both_walls(double turn, Size size) {
  return [=](double share) {
    // The arm swings the camera around the body.
    constexpr double kArm = 0.8;
    const double turned = std::clamp((share - 0.5) / turn + 0.5, 0.0, 1.0);
    const double angle = kFullTurn * (0.5 + 0.5 * turned) + 0.05 * std::sin(40 * share);
    const Vector ahead = vector(std::cos(angle), std::sin(angle), 0);
    const Vector body = vector(0.4, 3.2 * (share - 0.5), 1.25 + 0.1 * std::sin(15 * share));
    const Vector position = body + ahead * kArm;
    return Camera{.position = position,
                  .target = position + ahead + Vector{0, 0, -0.3f},
                  .size = size,
                  .focal_length = focal_length(size)};
  };
}

}  // namespace sample
