#include "activity/engine_runtime.h"

namespace torvane::activity {

void set_runtime_phase(EngineRuntimeState& state, std::string phase) {
  if (phase != state.snapshot.phase) state.previous_progress.reset();
  state.snapshot.phase = std::move(phase);
}

RuntimeSnapshot publish_runtime_snapshot(EngineRuntimeState& state, Instant now) {
  using std::chrono::milliseconds;
  RuntimeSnapshot& snapshot = state.snapshot;
  const auto age = std::chrono::duration_cast<milliseconds>(now - state.last_output);
  snapshot.updated_at = torvane::now();
  snapshot.last_output_age_ms = std::max(age, milliseconds(0)).count();
  const bool advancing = snapshot.phase == "training" && snapshot.last_output_age_ms <= 10'000;
  if (snapshot.training && !advancing) {
    snapshot.training->steps_per_second.reset();
    snapshot.training->remaining_seconds.reset();
  }
  return snapshot;
}

}  // namespace torvane::activity
