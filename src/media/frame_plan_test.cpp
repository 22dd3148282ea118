#include "media/frame_plan.h"

#include "json/record_cases.h"

namespace torvane::media {
namespace {

using engines::VideoInfo;
using presets::GenerationPolicy;
using enum Quality;

VideoInfo video(double seconds, double fps = 30) {
  return {.duration = seconds,
          .width = 1920,
          .height = 1080,
          .fps = fps,
          .total_frames = static_cast<uint64_t>(seconds * fps)};
}

std::vector<uint64_t> indices(const std::vector<PlannedFrame>& frames) {
  std::vector<uint64_t> result;
  for (const PlannedFrame& frame : frames) result.push_back(frame.source_frame_index);
  return result;
}
std::vector<uint64_t> every(uint64_t step, uint64_t total) {
  std::vector<uint64_t> result;
  for (uint64_t i = 0; i < total; i += step) result.push_back(i);
  return result;
}

TEST(FramePlan, IsWrittenWithoutItsFrames) {
  json::check_record<FramePlan>({
      {"[0.1,3,180,[[0,0]],[[0,0],[5,1]],216,1800]",
       R"({"retentionRatio":0.1,"samplingFps":3.0,"estimatedFrames":180,"rescueMaxFrames":216,)"
       R"("bridgeSourceFrames":1800,"minimumFrameOverrideApplied":false})"},
      {"[0.1,3]", "invalid length 2"},
  });
  EXPECT_THAT(
      *json::compact_text(FrameSamplingRange{.maximum_target_fps = INFINITY}),
      testing::StartsWith(R"({"minimumTargetFps":0.0,"maximumTargetFps":null,"minimum":{)"));
}

TEST(FramePlan, UniformFrames) {
  EXPECT_EQ(indices(plan_uniform_frames(4, 10, 10, 0)), (std::vector<uint64_t>{0, 2, 5, 7}));
  const auto frames = plan_uniform_frames(3, 6, 300, 30);
  EXPECT_EQ(indices(frames), (std::vector<uint64_t>{0, 100, 200}));
  EXPECT_DOUBLE_EQ(frames[1].timestamp_seconds, 100 / 30.0);
  EXPECT_EQ(plan_uniform_frames(3, 6, 300, 0)[2].timestamp_seconds, 0);
}

TEST(FramePlan, OfAVideoByItsTier) {
  const auto plan = plan_automatic_video_frames({}, video(60), kBalanced);
  EXPECT_EQ(indices(plan.selected_frames), every(10, 1800));
  EXPECT_EQ(plan.sampling_fps, 3.0);
  EXPECT_EQ(plan.estimated_frames, 180u);
  EXPECT_EQ(plan.bridge_source_frames, 1800u);
  EXPECT_EQ(plan.rescue_max_frames, 216u);
  EXPECT_FALSE(plan.minimum_frame_override_applied);

  const auto among_candidates = plan_video_frames(video(60), kBalanced, FrameChoice::kCandidates);
  EXPECT_EQ(among_candidates.selected_frames, plan.selected_frames);
  EXPECT_EQ(indices(among_candidates.candidate_frames), every(5, 1800));
  EXPECT_EQ(among_candidates.rescue_max_frames, 360u);
  EXPECT_EQ(among_candidates.bridge_source_frames, std::nullopt);
  EXPECT_EQ(plan_automatic_video_frames({.version = 3}, video(60), kBalanced), among_candidates);

  const auto raised = plan_automatic_video_frames({}, video(10), kFast);
  EXPECT_EQ(raised.selected_frames.size(), 60u);
  EXPECT_EQ(raised.sampling_fps, 6.0);
  EXPECT_EQ(raised.rescue_max_frames, 72u);
  EXPECT_TRUE(raised.minimum_frame_override_applied);

  const auto whole = plan_automatic_video_frames({}, video(1), kHigh);
  EXPECT_EQ(indices(whole.selected_frames), every(1, 30));
  EXPECT_EQ(whole.rescue_max_frames, 30u);

  // Neither the candidates nor the frames repeat where the rates exceed the video's.
  const auto slow = plan_video_frames(video(100, 2.5), kHigh, FrameChoice::kCandidates);
  EXPECT_EQ(indices(slow.selected_frames), every(1, 250));
  EXPECT_EQ(indices(slow.candidate_frames), every(1, 250));

  for (const VideoInfo& broken : {video(0), video(60, 0), VideoInfo{.fps = 30, .total_frames = 9},
                                  VideoInfo{.duration = 1, .fps = NAN, .total_frames = 9},
                                  VideoInfo{.duration = 1, .fps = 30, .total_frames = UINT64_MAX}})
    EXPECT_EQ(plan_automatic_video_frames({}, broken, kHigh), FramePlan());
}

TEST(FramePlan, APolicyReplacesTheRate) {
  const auto frames = [](const GenerationPolicy& policy) {
    return plan_automatic_video_frames(policy, video(60), kFast).estimated_frames;
  };
  EXPECT_EQ(frames({.frame_sampling_fps = 10}), 600u);
  EXPECT_EQ(frames({.frame_sampling_fps = 1000}), 1800u);
  EXPECT_EQ(frames({.frame_sampling_ratio = 0.5}), 900u);
}

TEST(FrameRemoval, Limits) {
  const auto passes = [](uint32_t version, double removal_fps, const VideoInfo& video) {
    return validate_frame_sampling_options({.version = version}, removal_fps, video, kBalanced)
        .has_value();
  };
  EXPECT_TRUE(passes(7, 29, video(60)));
  EXPECT_FALSE(passes(7, 29.001, video(60)));
  EXPECT_TRUE(passes(7, 27, video(20)));
  EXPECT_FALSE(passes(7, 27.001, video(20)));
  EXPECT_FALSE(passes(7, 0.001, video(1)));
  EXPECT_TRUE(passes(6, 0.001, video(60)));
  EXPECT_FALSE(passes(6, 0, video(60)));
  EXPECT_FALSE(passes(6, NAN, video(60)));
  EXPECT_TRUE(passes(5, 29.9, video(1)));
  EXPECT_FALSE(passes(5, 29.95, video(60)));
  EXPECT_FALSE(passes(5, 0.09, video(60)));
  EXPECT_TRUE(passes(4, 100, video(60)));

  const GenerationPolicy by_rate = {.frame_sampling_fps = 2};
  EXPECT_EQ(validate_frame_sampling_options(by_rate, 1, video(60), kFast).error().detail(),
            "Per-material removal FPS conflicts with the legacy sampling setting");
  EXPECT_EQ(validate_frame_sampling_options(by_rate, {}, video(60), kFast)->estimated_frames, 120u);
  EXPECT_EQ(validate_frame_sampling_options({}, 30, video(60), kFast).error().detail(),
            "Invalid frame removal FPS");
}

TEST(FrameRemoval, KeepsTheRest) {
  const auto plan = validate_frame_sampling_options({}, 25, video(60), kBalanced).value();
  EXPECT_EQ(plan.estimated_frames, 300u);
  EXPECT_EQ(plan.bridge_source_frames, 1800u);
  EXPECT_TRUE(plan.selected_frames.empty()) << "the real frames are not known yet";
  EXPECT_FALSE(validate_frame_sampling_options({.version = 3}, {}, video(60), kBalanced)
                   ->selected_frames.empty());

  const auto range = frame_sampling_range({}, video(20), kBalanced).value();
  EXPECT_EQ(range.minimum_target_fps, 3);
  EXPECT_EQ(range.maximum_target_fps, 30);
  EXPECT_EQ(range.minimum.estimated_frames, 60u);
  EXPECT_EQ(range.maximum.estimated_frames, 600u);
  EXPECT_TRUE(range.maximum.selected_frames.empty());
  EXPECT_NEAR(frame_sampling_range({.version = 5}, video(20), kFast)->minimum_target_fps, 0.1,
              1e-9);
  EXPECT_EQ(frame_sampling_range({.version = 4}, video(20), kFast), std::nullopt);
  EXPECT_EQ(frame_sampling_range({.frame_sampling_ratio = 1}, video(20), kFast), std::nullopt);
  EXPECT_EQ(frame_sampling_range({}, video(20, 0), kFast), std::nullopt);
}

TEST(FramePlanMetrics, SayWhatWasPlanned) {
  const auto metrics = [](const VideoInfo& video, const FramePlan& plan, bool replaced = false) {
    return compute_frame_plan_metrics(kBalanced, video, plan, replaced);
  };
  const auto exact = plan_automatic_video_frames({}, video(60), kBalanced);
  EXPECT_EQ(metrics(video(60), exact),
            (PlannerFramePlanMetrics{1920, 1080, 1800, 3.0, {}, 3.0, 30.0, 180, 1800}));
  EXPECT_EQ(metrics(video(60), exact, true).configured_target_fps, std::nullopt);
  const auto candidates = plan_video_frames(video(60), kBalanced, FrameChoice::kCandidates);
  EXPECT_EQ(metrics(video(60), candidates),
            (PlannerFramePlanMetrics{1920, 1080, 1800, 3.0, 6.0, 3.0, 6.0, 180, 360}));
  EXPECT_EQ(metrics(video(60), plan_ratio_video_frames(video(60), 0.1)),
            (PlannerFramePlanMetrics{1920, 1080, 1800, 3.0, {}, 3.0, {}, 180, 0}));
  const auto short_plan = plan_automatic_video_frames({}, video(1), kBalanced);
  EXPECT_EQ(metrics(video(1), short_plan),
            (PlannerFramePlanMetrics{1920, 1080, 30, 3.0, {}, 30.0, 30.0, 30, 30, true, true}));
  EXPECT_EQ(compute_frame_plan_metrics({.image_count = 40, .width = 4000, .height = 3000}),
            (PlannerFramePlanMetrics{4000, 3000, 40, {}, {}, {}, {}, 40, 40}));
}

}  // namespace
}  // namespace torvane::media
