#include "media/video/video_frames.h"

#include <cstdlib>

#include "engines/ffprobe.h"
#include "presets/resolution_plan.h"

namespace torvane::media {

Result<engines::VideoInfo> read_video_info(const engines::EnginePaths& engines, const Path& video,
                                           process::RunContext& run) {
  engines::VideoInfo info = TRY(engines::probe_video_info(engines, video, run));
  info.total_frames = TRY(engines::count_video_frames(engines, video, run));
  return info;
}

PictureSize display_size(const engines::VideoInfo& video) {
  if (std::abs(video.rotation % 180) == 90) return {video.height, video.width};
  return {video.width, video.height};
}

PictureSize working_size(const engines::VideoInfo& video, Quality quality,
                         std::optional<uint64_t> memory_mib) {
  const auto [width, height] = display_size(video);
  const auto plan = presets::select_initial_brush_profile(quality, memory_mib, width, height, true);
  return {plan.working_width, plan.working_height};
}

}  // namespace torvane::media
