// What ffprobe finds out about a video.
#pragma once

#include <optional>

#include "engines/engine_paths.h"
#include "engines/video_info.h"
#include "process/run_context.h"

namespace torvane::engines {

struct VideoProbe {
  VideoInfo info;
  json::Value said = {};  // all that ffprobe says of the track
  // The number of the track in the file. Some have several; pictures of a cover are none.
  uint32_t track = 0;
};

// Fails with UnsupportedPath for what is no regular file, and with InvalidVideo when a run could
// not work with the video.
Result<VideoProbe> probe_media(const EnginePaths& engines, const Path& video,
                               process::RunContext& run, const std::optional<Path>& log_path = {});
Result<VideoInfo> probe_video_info(const EnginePaths& engines, const Path& video,
                                   process::RunContext& run,
                                   const std::optional<Path>& log_path = {});

// How many frames ffmpeg gets out of the video, counted without decoding them. The number that a
// container states, if any, has also those that were cut off without writing the video anew, as
// phones do it.
Result<uint64_t> count_video_frames(const EnginePaths& engines, const Path& video,
                                    process::RunContext& run);

// The facts in ffprobe's report, a JSON document.
Result<VideoInfo> validate_video_info(std::string_view report);

}  // namespace torvane::engines
