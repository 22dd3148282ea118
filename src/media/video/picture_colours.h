// Videos and pictures tell colours in different numbers. A reader of pictures takes those of a
// video for other colours, and the light of HDR, of which a picture can't tell as much, for dull.
#pragma once

#include <string>

#include "json/value.h"

namespace torvane::media {

// ffmpeg's filters that give the frames of a video the numbers that pictures have for the same
// colours, with a comma before each. `track` is what ffprobe says of the video.
std::string picture_colours(const json::Value& track, bool alpha);

// What earlier versions did. Models that they have begun go on with it.
std::string earlier_colours(const json::Value& track, bool alpha);

}  // namespace torvane::media
