#include "pipeline/bridge/plan.h"

#include <gmock/gmock.h>

namespace torvane::pipeline {
namespace {

using testing::ElementsAre;
using Frames = std::vector<uint64_t>;

std::vector<media::PlannedFrame> at(const Frames& frames) {
  std::vector<media::PlannedFrame> planned;
  for (const uint64_t frame : frames) planned.push_back({frame, frame / 10.0});
  return planned;
}

TEST(BridgePlan, ChoosesFramesBetweenThoseInTheModel) {
  struct Case {
    Frames selected;
    std::set<uint64_t> registered;
    uint64_t most;  // frames that the video may have
    std::optional<uint64_t> any_below;
    Frames candidates;
    Frames chosen;
  };
  const Case cases[] = {
      {{0, 10, 20, 30}, {0, 30}, 7, 31, {}, {15, 7, 22}},
      {{0, 10, 20, 30}, {0, 30}, 6, {}, {0, 5, 10, 12, 18, 20, 25, 30}, {12, 18}},
      // Between comes before the edges.
      {{0, 10, 20, 30, 40}, {10, 30}, 9, 41, {}, {19, 24, 14, 27}},
      {{0, 10, 20, 30}, {30}, 5, 31, {}, {15}},
      // All over a half that is lost.
      {{0, 10, 20, 30, 40, 50, 60, 70, 80, 90}, {0, 10, 20}, 13, 91, {}, {55, 37, 72}},
      {{0, 10, 20, 30, 40, 50, 60, 70, 80, 90}, {70, 80, 90}, 12, 91, {}, {35, 17}},
      // Every frame is taken.
      {{0, 2, 4}, {0}, 9, 5, {}, {1, 3}},
      {{0, 10, 20, 30}, {0, 30}, 4, 31, {}, {}},              // it has all that it may have
      {{0, 10, 20, 30, 40}, {0, 10, 20, 30}, 9, 41, {}, {}},  // 80 % are enough
      {{0, 10, 20, 30}, {}, 9, 31, {}, {}},
      {{}, {}, 9, 31, {}, {}},
  };
  for (const Case& c : cases) {
    const media::FrameState frames{.selected_frames = at(c.selected),
                                   .candidate_frames = at(c.candidates),
                                   .bridge_source_frames = c.any_below,
                                   .rescue_max_frames = c.most};
    EXPECT_EQ(build_bridge_backfill_plan(frames, c.registered).selected_frame_indices, c.chosen);
  }
}

TEST(BridgePlan, SaysWhereItsFramesLie) {
  const media::FrameState frames{
      .selected_frames = at({0, 10, 20, 30}), .bridge_source_frames = 31, .rescue_max_frames = 7};
  const auto plan = build_bridge_backfill_plan(frames, {0, 30});
  EXPECT_EQ(plan.initial_registration_ratio, 0.5);
  EXPECT_EQ(plan.available_budget, 3u);
  EXPECT_EQ(plan.internal_gap_count, 1u);
  EXPECT_EQ(plan.internal_bridge_count, 3u);
  using Selection = BridgeBackfillSelection;
  EXPECT_THAT(plan.selection_trace,
              ElementsAre(Selection{0, 30, 15, false}, Selection{0, 15, 7, false},
                          Selection{15, 30, 22, false}));
  EXPECT_EQ(classify_bridge_plans({plan}), BridgeBackfillStatus::kNoBudget);
  EXPECT_EQ(classify_bridge_plans({}), BridgeBackfillStatus::kNotNeeded);
}

}  // namespace
}  // namespace torvane::pipeline
