// Whether a graphics card computes what the processor does. Drivers have faults, and a model that
// looks wrong after an hour is worse than a slow training.
#pragma once

#include "trainer/card/device.h"

namespace trainer::card {

// Takes one step with a small picture on both, and lets a model grow.
Result<bool> computes_right(Device& device);

// How many times as long as the processor the card needs for a step: more than once as long on some
// that are a part of it.
Result<double> find_slowness(Device& device);

// What a step takes a card that is awake. An idle one has a slow clock, which rises with the work:
// so the step, which tells its seconds, is repeated until that no longer makes it faster, but not
// for longer than half a second.
Result<double> time_awake(const std::function<Result<double>()>& step,
                          const std::function<double()>& clock);

}  // namespace trainer::card
