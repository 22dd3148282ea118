#include "trainer/adam.h"

#include <cmath>

#include "trainer/random.h"

namespace trainer {
namespace {

constexpr float kMomentum = 0.9f, kSquareMomentum = 0.999f;

FOR_EACH_CPU void adapt(float* __restrict values, float* __restrict first, float* __restrict second,
                        const float* __restrict gradient, const float* __restrict rates,
                        Correction correction, int count) {
  for (int i = 0; i < count; ++i) {
    const float g = gradient[i];
    first[i] = kMomentum * first[i] + (1 - kMomentum) * g;
    second[i] = kSquareMomentum * second[i] + (1 - kSquareMomentum) * g * g;
    values[i] -= rates[i] * (first[i] * correction.first) /
                 (std::sqrt(second[i] * correction.second) + 1e-15f);
  }
}

}  // namespace

Correction::Correction(uint64_t steps)
    : first(float(1 / (1 - std::pow(double(kMomentum), double(steps))))),
      second(float(1 / (1 - std::pow(double(kSquareMomentum), double(steps))))) {}

void adapt(Splat& splat, Splat& first_moment, Splat& second_moment, const Splat& gradient,
           const Splat& rates, Correction correction, int count) {
  adapt(values(splat), values(first_moment), values(second_moment), values(gradient), values(rates),
        correction, count);
}

void shake(Splat& splat, float amount, uint32_t seed) {
  const float reach = amount * std::pow(1 - sigmoid(splat.opacity), 100.f);
  if (reach < 1e-6f) return;
  const auto deviations = random_normals(seed);
  for (size_t axis = 0; axis < 3; ++axis) {
    const auto way = along_axis(splat, axis, reach * deviations[axis]);
    for (size_t i = 0; i < 3; ++i) splat.mean[i] += way[i];
  }
}

}  // namespace trainer
