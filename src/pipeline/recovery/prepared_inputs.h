// The frames of a video that an earlier run has prepared and that are gone or damaged since: the
// same ones are taken from the video again, under the same names.
#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// `saved` is what the state knows of the source. A video that has changed fails with
// "INPUT_CHANGED", a plan that can't be repeated exactly with its own message.
Result<PreparedCapture> recover_prepared_inputs(Run& run, const CaptureInput& source,
                                                PreparedCapture saved);

// The frames that are to be taken, by their numbers in the video, and their names.
struct VideoRestorePlan {
  std::vector<media::PlannedFrame> frames;
  std::map<uint64_t, std::string> names;
};
Result<VideoRestorePlan> validate_saved_video_plan(const CaptureInput& source,
                                                   const PreparedCapture& saved);

}  // namespace torvane::pipeline
