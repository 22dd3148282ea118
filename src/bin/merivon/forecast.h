// How long a generation will take, for whoever is about to wait for it.
#pragma once

#include "bin/merivon/captures.h"

namespace torvane::merivon {

// A sentence. `project_pictures` are those of the finished project that the captures are added to.
std::string forecast(const Captures& captures, uint64_t project_pictures,
                     const process::TrainerGpuDevice& card);

}  // namespace torvane::merivon
