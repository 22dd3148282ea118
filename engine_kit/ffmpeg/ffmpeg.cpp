// ffmpeg of the 8.1 series over the installed 5.1, which lacks only the statistics of the frames
// that reach an encoder.
#include <cstdio>

#include "frame_statistics.h"
#include "front/program.h"

int main(int count, char** values) {
  const front::Arguments arguments(values + 1, values + count);
  if (ffmpeg::wants_frame_statistics(arguments))
    front::end_like(ffmpeg::run_with_frame_statistics(arguments));
  if (arguments == front::Arguments{"-version"}) {
    std::puts("ffmpeg version n8.1-kit (engine kit over the installed FFmpeg)");
    std::fflush(stdout);
  }
  front::become("/usr/bin/ffmpeg", arguments);
}
