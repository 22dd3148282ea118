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

}  // namespace
}  // namespace torvane::media
