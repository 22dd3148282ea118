// Phones film in HDR: more light than a picture tells, in numbers that mean something else there.
// Taken as they are, such frames are dull.
#pragma once

#include <string>

#include "json/value.h"

namespace torvane::media {

// ffmpeg's filters that bring the light of an HDR video to what a picture means, with a comma
// before each. None for all other videos. `report` is what ffprobe said of the video.
std::string hdr_filters(const json::Value& report, bool alpha);

}  // namespace torvane::media
