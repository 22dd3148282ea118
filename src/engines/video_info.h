// What the system needs to know of an input video.
#pragma once

#include <cstdint>
#include <string>

#include "json/record.h"

namespace torvane::engines {

inline constexpr double kShortestVideo = 0.25;  // seconds

struct VideoInfo {
  double duration = 0;  // seconds
  // With square pixels; a viewer turns the picture by the rotation.
  uint32_t width = 0;
  uint32_t height = 0;
  double fps = 0;
  uint64_t total_frames = 0;
  std::string codec;
  int32_t rotation = 0;  // degrees, as reported
  std::string pixel_format;
  bool has_alpha = false;

  static const json::Type& json();
};

}  // namespace torvane::engines
