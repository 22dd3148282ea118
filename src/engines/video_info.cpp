#include "engines/video_info.h"

namespace torvane::engines {

JSON_RECORD(VideoInfo, required("duration", &VideoInfo::duration),
            required("width", &VideoInfo::width), required("height", &VideoInfo::height),
            required("fps", &VideoInfo::fps), required("totalFrames", &VideoInfo::total_frames),
            required("codec", &VideoInfo::codec), required("rotation", &VideoInfo::rotation),
            defaulted("pixelFormat", &VideoInfo::pixel_format).by_position(),
            defaulted("hasAlpha", &VideoInfo::has_alpha).by_position());

}  // namespace torvane::engines
