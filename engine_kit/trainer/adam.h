// How a splat follows its gradient.
#pragma once

#include <cstdint>

#include "trainer/lanes.h"
#include "trainer/splat.h"

namespace trainer {

// Makes up for moments that are still too small because they began at 0.
struct Correction {
  float first, second;
  explicit Correction(uint64_t steps);
};

// One step of Adam for the leading values.
void adapt(Splat& splat, Splat& first_moment, Splat& second_moment, const Splat& gradient,
           const Splat& rates, Correction correction, int count);

// Moves a splat at random within its own shape. Faint ones move far, so that they find a place
// where they are needed; solid ones stay.
void shake(Splat& splat, float amount, uint32_t seed);

}  // namespace trainer
