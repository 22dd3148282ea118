// Which frames of a video may join what its reconstruction has left apart.
#pragma once

#include <set>

#include "base/cancel_token.h"
#include "media/frame_state.h"
#include "pipeline/state/bridge_backfill.h"

namespace torvane::pipeline {

// With a smaller share of its frames in the model, a video holds together badly.
double bridge_trigger_ratio();

// Frames to be added to those that the model was made from, in the order in which they were chosen:
// each halves the widest gap between frames that are in the model. Gaps before the first or after
// the last of those come after all others. None where the video holds together or has all the
// frames that it may have. `registered` are the numbers of its frames in the model; a cancel ends
// the choice early.
BridgeBackfillPlan build_bridge_backfill_plan(const media::FrameState& frames,
                                              const std::set<uint64_t>& registered,
                                              const CancelToken& cancel = {});

// The unused frame nearest to the middle between two, of those that the video may still get.
std::optional<uint64_t> pick_gap_frame(uint64_t start, uint64_t end,
                                       const media::FrameState& frames,
                                       const std::set<uint64_t>& used);

// What the plans of all videos come to; none of them may have asked for frames.
BridgeBackfillStatus classify_bridge_plans(const std::vector<BridgeBackfillPlan>& plans);

// When the chosen frames are shown, in the order of the video. `frame_times` is what the
// preparation has left of a video of which any frame may be added.
Result<std::vector<media::PlannedFrame>> resolve_bridge_frame_times(const media::FrameState& frames,
                                                                    std::vector<uint64_t> chosen,
                                                                    const Path& frame_times);

}  // namespace torvane::pipeline
