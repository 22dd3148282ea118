#include "pipeline/estimates/time_left.h"

#include <gtest/gtest.h>

namespace torvane::pipeline {
namespace {

using activity::PipelineEvent;

class Forecasts : public testing::Test {
 protected:
  std::optional<double> left(PipelineStage stage, uint64_t at, float progress,
                             std::optional<double> trainer = {}) {
    PipelineEvent event{.stage = stage, .progress = progress, .elapsed_ms = at * 1000};
    if (trainer)
      event.runtime = std::make_shared<activity::RuntimeSnapshot>(activity::RuntimeSnapshot{
          .training = activity::TrainingRuntime{.remaining_seconds = trainer}});
    return forecast.seconds_left(event);
  }

  TimeLeft forecast;
};

TEST_F(Forecasts, FollowTheEstimateAndThenThePace) {
  EXPECT_FALSE(left(PipelineStage::kCreated, 0, 0)) << "nobody knows yet";
  forecast.expect(PipelineStage::kCreated, 1000);
  EXPECT_NEAR(*left(PipelineStage::kCreated, 0, 0), 985, 1);
  EXPECT_NEAR(*left(PipelineStage::kExtractingFrames, 100, 10), 885, 1) << "as planned";

  // Matching takes three times as long as planned.
  EXPECT_NEAR(*left(PipelineStage::kMatching, 300, 32), 665, 20);
  double last = 0;
  for (int second = 1; second <= 195; ++second)
    last = *left(PipelineStage::kMatching, 300 + second, 32 + 13 * second / 390.0F);
  EXPECT_NEAR(last, 195 + 535, 20);
}

TEST_F(Forecasts, BelieveTheTrainerAtOnce) {
  forecast.expect(PipelineStage::kTrainingSplats, 33);
  EXPECT_NEAR(*left(PipelineStage::kTrainingSplats, 0, 60), 33, 5);
  EXPECT_GE(*left(PipelineStage::kTrainingSplats, 3, 61, 265), 265);
}

// While it evaluates it stands still.
TEST_F(Forecasts, StayCalmWhileTheTrainerJumps) {
  forecast.expect(PipelineStage::kTrainingSplats, 400);
  double least = 1e9, most = 0;
  for (int second = 0; second < 100; ++second) {
    const double seconds = *left(PipelineStage::kTrainingSplats, second, 70,
                                 200 - second + (second % 10 < 5 ? -30 : 30));
    if (second < 50) continue;
    least = std::min(least, seconds + second);
    most = std::max(most, seconds + second);
  }
  EXPECT_LT(most - least, 20);
  EXPECT_NEAR(least, 200, 20);
}

TEST_F(Forecasts, NeverForgetWhatIsStillToCome) {
  forecast.expect(PipelineStage::kCreated, 1000);
  left(PipelineStage::kCreated, 0, 0);
  EXPECT_GE(*left(PipelineStage::kReconstructing, 5000, 58), 385)
      << "all is late, and training left";
  EXPECT_LE(*left(PipelineStage::kExporting, 9000, 98), 5);
}

}  // namespace
}  // namespace torvane::pipeline
