#include "pipeline/estimates/time_left.h"

#include <gtest/gtest.h>

namespace torvane::pipeline {
namespace {

using activity::PipelineEvent;

class Forecasts : public testing::Test {
 protected:
  std::optional<double> left(PipelineStage stage, double at, float progress) {
    return forecast.seconds_left(
        {.stage = stage, .progress = progress, .elapsed_ms = static_cast<uint64_t>(1000 * at)});
  }
  std::optional<double> left_in_training(double at, uint64_t step) {
    return forecast.seconds_left({.stage = PipelineStage::kTrainingSplats,
                                  .progress = 66,
                                  .current = step,
                                  .total = 1000,
                                  .unit = "steps",
                                  .elapsed_ms = static_cast<uint64_t>(1000 * at)});
  }

  TimeLeft forecast;
  const presets::StepTimes expected{.pictures = 100'000,
                                    .features = 50'000,
                                    .matching = 100'000,
                                    .cameras = 50'000,
                                    .training = 600'000};
};

TEST_F(Forecasts, FollowTheEstimateAndThenThePace) {
  EXPECT_FALSE(left(PipelineStage::kCreated, 0, 0)) << "nobody knows yet";
  forecast.expect(expected);
  EXPECT_NEAR(*left(PipelineStage::kCreated, 0, 0), 905, 1);
  EXPECT_NEAR(*left(PipelineStage::kExtractingFrames, 50, 10), 855, 1) << "as planned";

  // Matching takes three times as long.
  left(PipelineStage::kMatching, 150, 32);
  for (int second = 1; second < 150; ++second)
    left(PipelineStage::kMatching, 150 + second, 32 + 13 * second / 300.0F);
  EXPECT_NEAR(*left(PipelineStage::kMatching, 300, 38.5F), 150 + 655, 20);
}

// The first steps of a training are fast, the later ones five times slower.
double seconds_after(uint64_t step) {
  const double steps = static_cast<double>(step);
  return step < 300 ? 0.1 * steps : 30 + 0.5 * (steps - 300);
}

TEST_F(Forecasts, KnowThatTrainingBecomesSlower) {
  forecast.expect(expected);
  left(PipelineStage::kTrainingSplats, 0, 60);
  for (uint64_t step = 1; step <= 1000; ++step) {
    const double truth = seconds_after(1000) - seconds_after(step) + 5;
    // The estimate was half as much again as it really takes.
    const double found = *left_in_training(seconds_after(step), step);
    ASSERT_GT(found, 0.75 * truth) << step;
    ASSERT_LT(found, (step < 300 ? 1.7 : 1.25) * truth + 10) << step;
  }
}

// While it evaluates it stands still. When there was no memory for it, it begins again.
TEST_F(Forecasts, StayCalmWhileTheTrainerJumps) {
  forecast.expect(expected);
  double least = 1e9, most = 0, at = 0;
  for (uint64_t step = 0; step < 1000; step += 10) {
    at = seconds_after(step) + 5 * static_cast<double>(step / 50);
    const double end = at + *left_in_training(at, step);
    if (step < 500) continue;
    least = std::min(least, end);
    most = std::max(most, end);
  }
  EXPECT_LT(most - least, 40);
  left_in_training(at + 1, 0);
  EXPECT_GT(*left_in_training(at + 20, 100), 200);
}

TEST_F(Forecasts, NeverForgetWhatIsStillToCome) {
  forecast.expect(expected);
  left(PipelineStage::kCreated, 0, 0);
  EXPECT_GE(*left(PipelineStage::kReconstructing, 5000, 58), 605)
      << "all is late, and training left";
  EXPECT_LE(*left(PipelineStage::kExporting, 9000, 98), 5);
}

}  // namespace
}  // namespace torvane::pipeline
