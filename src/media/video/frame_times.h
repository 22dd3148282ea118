// When each frame of a video is shown, exactly.
#pragma once

#include <optional>
#include <vector>

#include "engines/engine_paths.h"
#include "media/frame_plan.h"
#include "process/run_context.h"

namespace torvane::media {

struct FrameTime {
  uint64_t source_frame_index = 0;  // in decoding order, from 0
  int64_t pts = 0;                  // in units of the stream's time base
  double timestamp_seconds = 0;

  bool operator==(const FrameTime&) const = default;
  static const json::Type& json();
};

// Of every frame, as ffprobe reads them from the whole file; more than a million are cut off, and
// so are last frames without a time. Progress counts the frames that were read.
Result<std::vector<FrameTime>> read_frame_times(const engines::EnginePaths& engines,
                                                const Path& video, process::RunContext& run);

// Where they are kept beside the folder of a video's frames.
inline constexpr std::string_view kFrameTimesFile = "panorama-frame-times.json";

// These frames with the times that a preparation has kept of every frame of a video of so many.
// Fails when they can't be relied on.
Result<std::vector<PlannedFrame>> read_kept_frame_times(const Path& file, uint64_t frame_count,
                                                        const std::vector<uint64_t>& frames);

// The time in one line of ffprobe's answer; the frame's number is left to the caller.
std::optional<FrameTime> parse_frame_time(std::string_view line);

// Gives the planned frames their times, and frames to a plan that has none yet. Returns the times
// worth keeping: all when any frame may be added to the plan later, else those of the plan. Fails
// when the times can't be relied on.
Result<std::vector<FrameTime>> apply_frame_times(FramePlan& plan, std::vector<FrameTime> times);

}  // namespace torvane::media
