#include "pipeline/estimates/time_estimate.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "presets/time_baseline.h"

namespace torvane::pipeline {
namespace {

using enum EstimateConfidence;

class TimeEstimate : public testing::Test {
 protected:
  TimeEstimate() {
    planned.preset = presets::quality_brush_preset(Quality::kBalanced, true, {}, {});
  }

  uint64_t baseline(uint64_t frames) const {
    return presets::estimate_generation_millis(frames, Quality::kBalanced, ProjectInputType::kVideo,
                                               1920, planned.preset);
  }
  FinishedRun run(double slowness, uint64_t frames = 1100) const {
    return {.quality = Quality::kBalanced,
            .frame_count = frames,
            .duration_ms = static_cast<uint64_t>(std::round(baseline(frames) * slowness)),
            .working_width = 1920,
            .profile = BrushTrainingProfile::kBalanced,
            .calibration_key = 1};
  }
  // Against the baseline, in percent.
  void expect(double estimate, double lower, double upper, EstimateConfidence confidence,
              std::string_view basis) {
    const RuntimeEstimate found = estimate_generation_time(planned, history);
    const double percent = baseline(planned.frame_count) / 100.0;
    EXPECT_NEAR(found.estimated_ms / percent, estimate, 0.01);
    EXPECT_NEAR(found.lower_bound_ms / percent, lower, 0.01);
    EXPECT_NEAR(found.upper_bound_ms / percent, upper, 0.01);
    EXPECT_EQ(found.confidence, confidence);
    EXPECT_THAT(found.basis, testing::HasSubstr(basis));
  }

  PlannedRun planned{.quality = Quality::kBalanced,
                     .video_frames = 5000,
                     .frame_count = 1100,
                     .working_width = 1920,
                     .calibration_key = 1};
  std::vector<FinishedRun> history;
};

TEST_F(TimeEstimate, IsCorrectedByThisMachine) {
  expect(100, 55, 175, kLow,
         "根据输入 5000 总帧、预计处理 1100 帧和质量档位估算；完成任务后会自动校准");
  history = {run(2), run(3), run(1), run(1), run(3), run(2)};
  expect(200, 164, 244, kHigh, "、质量档位和本机 6 个同档位、相近帧数任务校准");
  history = {run(10)};
  expect(500, 300, 800, kLow, "1 个");

  // Only runs of like size count, as long as there are any.
  history = {run(2, 1000), run(2, 1300), run(3, 1400), run(2)};
  expect(200, 144, 276, kMedium, "3 个同档位、相近帧数任务");
  history = {run(3, 1400)};
  expect(300, 180, 480, kLow, "1 个同档位任务");

  // So do those of the same planner, tier and kind.
  history = {run(1), run(3)};
  history[0].calibration_key.reset();
  expect(300, 180, 480, kLow, "1 个");
  history = {run(2), run(2), run(2)};
  for (FinishedRun& other : history) other.calibration_key = 2;
  expect(200, 144, 276, kLow, "3 个");
  history = {run(1)};
  history[0].quality = Quality::kFast;
  EXPECT_THAT(estimate_generation_time(planned, history).basis,
              testing::HasSubstr("1 个跨档位任务"));
  history = {run(1), run(1)};
  history[0].duration_ms = 9999;
  history[1].from_images = true;
  expect(100, 55, 175, kLow, "估算");
}

}  // namespace
}  // namespace torvane::pipeline
