#include "media/frame_plan.h"

#include "json/json.h"

namespace torvane::media {
namespace {

TEST(FramePlanRecord, IsWrittenWithoutItsFrames) {
  const auto plan = *json::read<FramePlan>("[0.1,3,180,[[0,0]],[[0,0],[5,1]],216,1800]");
  EXPECT_EQ(plan.candidate_frames[1], (PlannedFrame{5, 1.0}));
  EXPECT_EQ(*json::compact_text(plan),
            R"({"retentionRatio":0.1,"samplingFps":3.0,"estimatedFrames":180,)"
            R"("rescueMaxFrames":216,"bridgeSourceFrames":1800,)"
            R"("minimumFrameOverrideApplied":false})");
  EXPECT_THAT(
      *json::compact_text(FrameSamplingRange{.maximum_target_fps = INFINITY}),
      testing::StartsWith(R"({"minimumTargetFps":0.0,"maximumTargetFps":null,"minimum":{)"));
}

}  // namespace
}  // namespace torvane::media
