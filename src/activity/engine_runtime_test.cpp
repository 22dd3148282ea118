#include "activity/engine_runtime.h"

namespace torvane::activity {
namespace {

using std::chrono::milliseconds;

TEST(EngineRuntime, TellsASpeedOnlyWhileTrainingGoesOn) {
  EngineRuntimeState state;
  EXPECT_EQ(publish_runtime_snapshot(state, state.last_output - milliseconds(5)).phase, "starting");
  EXPECT_EQ(state.snapshot.last_output_age_ms, 0u);

  set_runtime_phase(state, "training");
  state.previous_progress.emplace();
  state.snapshot.training = {.steps_per_second = 60, .remaining_seconds = 5};
  set_runtime_phase(state, "training");
  EXPECT_TRUE(state.previous_progress);
  EXPECT_EQ(publish_runtime_snapshot(state, state.last_output + milliseconds(10'000))
                .training->steps_per_second,
            60);
  const auto silent = publish_runtime_snapshot(state, state.last_output + milliseconds(10'001));
  EXPECT_EQ(silent.last_output_age_ms, 10'001u);
  EXPECT_FALSE(silent.training->steps_per_second);
  EXPECT_FALSE(silent.training->remaining_seconds);

  state.snapshot.training->steps_per_second = 60;
  set_runtime_phase(state, "evaluation");
  EXPECT_FALSE(state.previous_progress);
  EXPECT_FALSE(publish_runtime_snapshot(state, state.last_output).training->steps_per_second);
}

}  // namespace
}  // namespace torvane::activity
