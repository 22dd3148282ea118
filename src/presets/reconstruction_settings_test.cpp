#include "presets/reconstruction_settings.h"

#include "presets/time_baseline.h"

namespace torvane::presets {
namespace {

using enum Quality;

TEST(QualitySettings, Matching) {
  const auto video = ProjectInputType::kVideo, images = ProjectInputType::kImages;
  const auto ordered = ImageMatchingStrategy::kSequential;
  const auto all_pairs = ImageMatchingStrategy::kExhaustive;
  const ImageMatching exhaustive = {}, sequential = {true, false}, looping = {true, true};
  EXPECT_EQ(choose_image_matching(kBalanced, true, video, 5, all_pairs), looping);
  EXPECT_EQ(choose_image_matching(kBalanced, false, video, 5, all_pairs), sequential);
  EXPECT_EQ(choose_image_matching(kFast, true, video, 5, all_pairs), sequential);
  EXPECT_EQ(choose_image_matching(kHigh, true, images, 101, ordered), looping);
  EXPECT_EQ(choose_image_matching(kHigh, true, images, 100, ordered), exhaustive);
  EXPECT_EQ(choose_image_matching(kHigh, true, images, 101, all_pairs), exhaustive);

  EXPECT_TRUE(two_view_tracks_configured(kFast, true));
  EXPECT_FALSE(two_view_tracks_configured(kFast, false));
  EXPECT_FALSE(two_view_tracks_configured(kHigh, true));
}

TEST(TimeBaseline, GrowsWithTheWork) {
  const auto video = ProjectInputType::kVideo;
  const auto preset = brush_profile_preset(BrushTrainingProfile::kBalanced, {}, {});
  EXPECT_EQ(estimate_generation_millis(180, kBalanced, video, 1920, preset), 504693u);
  EXPECT_EQ(estimate_generation_millis(180, kBalanced, video, 1920, {}), 504693u);
  EXPECT_EQ(estimate_generation_millis(180, kBalanced, ProjectInputType::kImages, 1920, preset),
            504693u - 180 * 20);

  // Every picture with every other: twice the pictures are four times the work.
  EXPECT_EQ(estimate_pairs({{200, false}}), 4 * estimate_pairs({{100, false}}));
  EXPECT_EQ(estimate_pairs({{200, true}}), 2 * estimate_pairs({{100, true}}));
  // Of too many pairs between captures only some are compared.
  EXPECT_GT(estimate_pairs({{100, true}, {200, true}}), estimate_pairs({{101, true}, {200, true}}));
  const auto photos = [&](uint64_t pairs) {
    return estimate_generation_millis(250, kBalanced, ProjectInputType::kImages, 1920, preset,
                                      ProcessorWork{8}, {.pairs = pairs});
  };
  EXPECT_GT(photos(estimate_pairs({{250, false}})),
            photos(estimate_pairs({{250, true}})) + 600'000);

  // Measured: 207 photos of 12 MP by four threads, of which memory allows one to find features.
  constexpr double kMinute = 60'000;
  const auto steps = [&](const CaptureWork& work) {
    return estimate_step_times(207, kBalanced, ProjectInputType::kImages, 4000, preset,
                               ProcessorWork{.threads = 4, .feature_threads = 1}, work);
  };
  const StepTimes all_pairs = steps({.pairs = estimate_pairs({{207, false}})});
  EXPECT_NEAR(all_pairs.matching / kMinute, 71, 10);
  EXPECT_NEAR(all_pairs.features / kMinute, 28, 6);
  // Also the frames of a video that are not chosen are decoded: here 4K, for ten minutes.
  const uint64_t pixels = uint64_t{10} * 60 * 30 * 3840 * 2160;
  EXPECT_GT(steps({.video_pixels = pixels}).pictures, steps({}).pictures + 3 * kMinute);

  EXPECT_EQ(estimate_generation_millis(UINT64_MAX, kHigh, video, 0, {}), UINT64_MAX);
}

}  // namespace
}  // namespace torvane::presets
