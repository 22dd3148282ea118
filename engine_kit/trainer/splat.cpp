#include "trainer/splat.h"

#include <algorithm>

namespace trainer {
namespace {

constexpr float kFaint = 0.005f;

float logit(float opacity) { return std::log(opacity / (1 - opacity)); }

}  // namespace

bool is_sound(const Splat& splat) {
  float size = 0, rotation = 0;
  for (int i = 0; i < kSplatFloats; ++i) size += std::abs(values(splat)[i]);
  for (const float q : splat.rotation) rotation += q * q;
  return std::isfinite(size) && rotation > 1e-12f;
}

bool is_faint(const Splat& splat) { return splat.opacity < logit(kFaint); }

std::array<float, 3> along_axis(const Splat& splat, size_t axis, float deviations) {
  const auto [w, x, y, z] = splat.rotation;
  const float square = w * w + x * x + y * y + z * z;
  const float directions[3][3] = {
      {w * w + x * x - y * y - z * z, 2 * (x * y + w * z), 2 * (x * z - w * y)},
      {2 * (x * y - w * z), w * w - x * x + y * y - z * z, 2 * (y * z + w * x)},
      {2 * (x * z + w * y), 2 * (y * z - w * x), w * w - x * x - y * y + z * z}};
  const float distance = deviations * std::exp(splat.scale[axis]) / square;
  const float* direction = directions[axis];
  return {distance * direction[0], distance * direction[1], distance * direction[2]};
}

Splat divide(Splat& splat) {
  const size_t axis = size_t(std::ranges::max_element(splat.scale) - splat.scale);
  // These numbers change the picture least.
  const std::array<float, 3> half = along_axis(splat, axis, 0.6f);
  splat.scale[axis] += std::log(0.74f);
  splat.opacity = logit(std::clamp(0.74f * sigmoid(splat.opacity), 0.01f, 0.99f));
  Splat other = splat;
  for (size_t i = 0; i < 3; ++i) {
    splat.mean[i] += half[i];
    other.mean[i] -= half[i];
  }
  return other;
}

}  // namespace trainer
