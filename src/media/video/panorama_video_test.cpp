#include "media/video/panorama_video.h"

#include <gtest/gtest.h>

#include "base/sha256.h"
#include "json/json.h"
#include "media/video/frame_times.h"
#include "platform/temporary_folder.h"

namespace torvane::media {
namespace {

TEST(PanoramaVideo, FramesAreRememberedWithTheirExactTimes) {
  const platform::TemporaryFolder folder;
  const Path video = folder.path() / "walk.mp4", times = folder.path() / "times.json";
  platform::write_new_file(video, "video").value();
  const auto plan = plan_panorama_video(video, 5760, Quality::kBalanced, {});
  ASSERT_TRUE(plan) << plan.error().text();
  EXPECT_EQ(plan->sfm_width, 3072u);
  EXPECT_EQ(plan->source_sha256, sha256_text("video"));

  const std::vector<FrameTime> exact = {{0, 100, 0}, {7, 807, 0.25}};
  platform::write_new_file(times, json::pretty_text(exact).value()).value();
  const std::vector<PlannedFrame> frames = {{0, 0}, {7, 0.25}};
  const auto records =
      panorama_frame_records(*plan, "source", video, frames, times, {"a.jpg", "b.jpg"});
  ASSERT_TRUE(records) << records.error().text();
  EXPECT_EQ(records->back(), (FrameOrigin{.prepared_name = "b.jpg",
                                          .batch_id = "source",
                                          .source_name = "walk.mp4",
                                          .source_sha256 = plan->source_sha256,
                                          .source_index = 7,
                                          .timestamp_seconds = 0.25,
                                          .pts = 807}));
  EXPECT_FALSE(panorama_frame_records(*plan, "source", video, frames, times, {"a.jpg"}));
}

TEST(PanoramaVideo, TooLargeOrSmallIsRefusedBeforeItIsRead) {
  for (const uint32_t width : {20000, 3, 0}) {
    const auto plan = plan_panorama_video("missing.mp4", width, Quality::kHigh, {});
    ASSERT_FALSE(plan);
    EXPECT_FALSE(plan.error().is_not_found()) << width;
  }
  EXPECT_TRUE(plan_panorama_video("missing.mp4", 16384, Quality::kHigh, {}).error().is_not_found());
}

}  // namespace
}  // namespace torvane::media
