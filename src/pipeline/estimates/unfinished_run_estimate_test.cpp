#include "pipeline/estimates/unfinished_run_estimate.h"

#include <gtest/gtest.h>

#include "platform/temporary_folder.h"

namespace torvane::pipeline {
namespace {

TEST(RemainingTime, LeavesOutWhatIsFinished) {
  const platform::TemporaryFolder photos;
  PipelineStateFile state;
  CaptureInput capture{.id = "a", .source = {ImageFolder{photos.path()}}};
  state.inputs.emplace().request = {CaptureInputs{{capture}}};
  PreparedCapture& source = state.inputs->sources.emplace_back();
  source.id = "a";
  source.names.resize(60);
  source.image_sequence = {.image_count = 60, .width = 1280, .height = 720};
  process::RunContext run;
  const auto left = [&] {
    // On a card, so that it doesn't matter what else this machine does.
    const auto estimate = estimate_unfinished_run({}, state, photos.path(),
                                                  {.driver = "x", .colmap_compatible = true}, run);
    EXPECT_TRUE(estimate) << estimate.error().text();
    return estimate.value_or(RuntimeEstimate()).estimated_ms;
  };
  const double whole = left();
  std::pair<bool*, double> steps[] = {{&state.inputs->prepared, 0.8},
                                      {&state.features_complete, 0.68},
                                      {&state.matching_complete, 0.55},
                                      {&state.reconstruction_complete, 0.4},
                                      {&state.brush_complete, 0.02}};
  for (const auto& [flag, share] : steps) {
    *flag = true;
    const double expected = std::max(1000.0, whole * share);
    EXPECT_NEAR(left(), expected, 0.05 * expected);
  }

  // The profile that the run has settled counts, whatever the tier would choose now.
  state.preset = Quality::kHigh;
  state.planner_enabled = true;
  state.brush_complete = false;
  const uint64_t by_tier = left();
  state.resolution_plan = {.brush_initial_max_resolution = 1280,
                           .brush_initial_profile = BrushTrainingProfile::kFast};
  EXPECT_LT(left(), by_tier);

  // An earlier version has kept the same facts elsewhere.
  const uint64_t now = left();
  state.image_sequence = state.inputs->sources[0].image_sequence;
  state.frames = media::FrameState{.extracted_frames = 60};
  state.inputs.reset();
  EXPECT_EQ(left(), now);
  EXPECT_FALSE(estimate_unfinished_run({}, state, "", {}, run));

  // So it did with captures that were joining a project.
  state.features_complete = state.matching_complete = state.reconstruction_complete = false;
  state.reshoot = {.incremental_matching_complete = true, .reshoot_frame_count = 60};
  const uint64_t after_matching = left();
  state.reshoot->incremental_reconstruction_complete = true;
  EXPECT_LT(left(), after_matching);
}

}  // namespace
}  // namespace torvane::pipeline
