#include "media/video/video_frames.h"

#include <gtest/gtest.h>

namespace torvane::media {
namespace {

TEST(VideoFrameSize, GoesByWhatAViewerSees) {
  const engines::VideoInfo upright{.width = 3840, .height = 2160, .rotation = -90};
  EXPECT_EQ(display_size(upright), (PictureSize{2160, 3840}));
  EXPECT_EQ(display_size({.width = 3840, .height = 2160, .rotation = 180}),
            (PictureSize{3840, 2160}));
  const PictureSize taken = working_size(upright, Quality::kFast, std::nullopt);
  EXPECT_LT(taken.width, taken.height);
  EXPECT_LT(taken.height, 3840u);
}

TEST(VideoFrameSize, OfPanoramasIsLimitedByTheTier) {
  const engines::VideoInfo panorama{.width = 5000, .height = 2500};
  EXPECT_EQ(panorama_working_size(panorama, Quality::kFast), (PictureSize{2048, 1024}));
  EXPECT_EQ(panorama_working_size(panorama, Quality::kBalanced), (PictureSize{3072, 1536}));
  EXPECT_EQ(panorama_working_size(panorama, Quality::kHigh), (PictureSize{5000, 2500}));
  const engines::VideoInfo small{.width = 1000, .height = 500};
  EXPECT_EQ(panorama_working_size(small, Quality::kFast), (PictureSize{1000, 500}));
}

}  // namespace
}  // namespace torvane::media
