#pragma once

#include <functional>
#include <string>

#include "base/result.h"
#include "scene.h"

namespace sample {

struct VideoForm {
  Size size;
  int frames = 0;
  int frames_per_second = 30;
  std::string time;       // "2026-05-17T10:30:00Z"
  bool panorama = false;  // says so in its metadata
};

// Writes an MP4 file, by a name without special characters in the current folder, from the pixels
// of each frame.
torvane::Result<> write_video(const std::string& name, const VideoForm& form,
                              const std::function<std::vector<uint8_t>(int frame)>& pixels);

}  // namespace sample
