// What a capture looks like, small enough for the card that stands for it. Nothing where ffmpeg
// can't show it: the card does without.
#pragma once

#include "engines/ffprobe.h"

namespace torvane::media {

// JPEG, the right way up. The frame is from the first half of the video: many end on the ground.
std::vector<uint8_t> preview_of_video(const engines::EnginePaths& engines, const Path& video,
                                      const engines::VideoProbe& probe, const CancelToken& cancel);
std::vector<uint8_t> preview_of_photo(const engines::EnginePaths& engines, const Path& photo,
                                      const CancelToken& cancel);

}  // namespace torvane::media
