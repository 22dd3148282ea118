// -stats_enc_pre FILE and -stats_enc_pre_fmt FORMAT, for outputs that take their frames from a
// filter script and pass them through as they come (-fps_mode passthrough).
//
// The script gets filters that note each frame before and after it. As a frame keeps its time stamp
// on the way, the two notes tell which input frame each output frame was.
#pragma once

#include "front/program.h"

namespace ffmpeg {

bool wants_frame_statistics(const front::Arguments& arguments);

// Runs the installed ffmpeg, then writes the statistics. Returns how ffmpeg ended.
int run_with_frame_statistics(front::Arguments arguments);

}  // namespace ffmpeg
