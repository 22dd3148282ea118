// How long a generation will take, for whoever is about to wait for it.
#pragma once

#include "bin/merivon/captures.h"

namespace torvane::merivon {

struct Forecast {
  uint64_t milliseconds = 0;
  std::string sentence;
};

Forecast forecast(const Captures& captures, const process::TrainerGpuDevice& card);

}  // namespace torvane::merivon
