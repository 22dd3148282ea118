// -stats_enc_pre FILE and -stats_enc_pre_fmt FORMAT, for outputs that take their frames from a
// filter script and pass them through as they come (-fps_mode passthrough).
//
// On its way through the script, each frame carries its number in its time stamp; scripts that look
// at the time are not for this.
#pragma once

#include "front/program.h"

namespace ffmpeg {

bool wants_frame_statistics(const front::Arguments& arguments);

// Runs the installed ffmpeg, then writes the statistics. Returns how ffmpeg ended.
int run_with_frame_statistics(front::Arguments arguments);

}  // namespace ffmpeg
