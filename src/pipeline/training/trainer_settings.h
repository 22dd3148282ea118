#pragma once

#include "pipeline/run/run.h"
#include "pipeline/training/initialization.h"

namespace torvane::pipeline {

// Settles how the run's dataset is trained, in the state: by tier, graphics memory and what the
// capture is worth. What an earlier run has settled for this dataset stays. None of the splats that
// the training begins with may be lost, and the new ones among them have room to grow.
Result<> settle_trainer_settings(Run& run, std::optional<uint64_t> memory_mib,
                                 const std::optional<TrustedInitialization>& initialization);

}  // namespace torvane::pipeline
