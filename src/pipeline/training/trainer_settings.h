#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// Settles how the run's dataset is trained, in the state: by tier, graphics memory and what the
// capture is worth. What an earlier run has settled for this dataset stays. `initial_splats` is the
// size of the model that the training begins with, if any; none of its splats may be lost.
Result<> settle_trainer_settings(Run& run, std::optional<uint64_t> memory_mib,
                                 std::optional<uint64_t> initial_splats);

}  // namespace torvane::pipeline
