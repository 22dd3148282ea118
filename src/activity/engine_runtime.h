// The live state of a running engine, from which snapshots are published.
#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>

#include "activity/runtime_snapshot.h"

namespace torvane::activity {

using Instant = std::chrono::steady_clock::time_point;

// Where a training was, to know its speed by the next report.
struct TrainingProgressSample {
  Instant at;
  uint64_t iteration = 0;
  uint32_t lod = 0;
};

// One for each engine run. Whoever reads or changes it holds the mutex, also around the functions
// below.
struct EngineRuntimeState {
  std::mutex mutex;
  RuntimeSnapshot snapshot{.phase = "starting"};
  Instant last_output = std::chrono::steady_clock::now();
  std::optional<TrainingProgressSample> previous_progress;
};

// No speed is computed across a change of phase.
void set_runtime_phase(EngineRuntimeState& state, std::string phase);

// Speed and remaining time are told only while the trainer trains and has written something in the
// last ten seconds.
RuntimeSnapshot publish_runtime_snapshot(EngineRuntimeState& state, Instant now);

}  // namespace torvane::activity
