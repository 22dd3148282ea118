#include "presets/quality_settings.h"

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
  EXPECT_EQ(estimate_generation_millis(UINT64_MAX, kHigh, video, 0, {}), UINT64_MAX);
}

}  // namespace
}  // namespace torvane::presets
