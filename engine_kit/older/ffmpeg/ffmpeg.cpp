// ffmpeg of the 8.1 series over the installed 5.1, which lacks the statistics of the frames that
// reach an encoder, and calls a filter that lies in a file by another name.
#include <algorithm>
#include <cstdio>

#include "frame_statistics.h"
#include "front/program.h"

int main(int count, char** values) {
  front::Arguments arguments(values + 1, values + count);
  std::ranges::replace(arguments, std::string("-/filter:v"), std::string("-filter_script:v"));
  std::ranges::replace(arguments, std::string("-/filter_complex"),
                       std::string("-filter_complex_script"));
  if (ffmpeg::wants_frame_statistics(arguments))
    front::end_like(ffmpeg::run_with_frame_statistics(arguments));
  if (arguments == front::Arguments{"-version"}) {
    std::puts("ffmpeg version n8.1-kit (engine kit over the installed FFmpeg)");
    std::fflush(stdout);
  }
  front::become("/usr/bin/ffmpeg", arguments);
}
