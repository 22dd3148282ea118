// ffprobe of the 8.1 series: the installed one does all of it, under another version.
#include <cstdio>

#include "front/program.h"

int main(int count, char** values) {
  const front::Arguments arguments(values + 1, values + count);
  if (arguments == front::Arguments{"-version"}) {
    std::puts("ffprobe version n8.1-kit (engine kit over the installed FFmpeg)");
    std::fflush(stdout);
  }
  front::become("/usr/bin/ffprobe", arguments);
}
