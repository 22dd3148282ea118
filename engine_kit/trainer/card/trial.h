// Whether a graphics card computes what the processor does. Drivers have faults, and a model that
// looks wrong after an hour is worse than a slow training.
#pragma once

#include "trainer/card/device.h"

namespace trainer::card {

// Takes one step with a small picture on both, and lets a model grow.
Result<bool> computes_right(Device& device);

// Whether a step takes the card longer than the processor, as on some that are a part of it.
Result<bool> is_slower(Device& device);

}  // namespace trainer::card
