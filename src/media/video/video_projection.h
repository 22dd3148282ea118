// Whether a video can be a full 360° × 180° panorama, as its metadata tell.
#pragma once

#include "engines/video_info.h"
#include "media/projection_detection.h"

namespace torvane::media {

// `track` is what ffprobe said of the same video. Identity and preview are the caller's to fill in.
ProjectionDetection detect_projection(const json::Value& track, const engines::VideoInfo& video,
                                      bool is_mp4);

}  // namespace torvane::media
