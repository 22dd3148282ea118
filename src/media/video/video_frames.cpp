#include "media/video/video_frames.h"

#include <algorithm>
#include <cstdlib>

#include "engines/ffprobe.h"
#include "media/pictures/picture_segments.h"
#include "platform/files.h"
#include "presets/resolution_plan.h"

namespace torvane::media {

bool lacks_frames(const engines::VideoInfo& stated, uint64_t frames) {
  constexpr double kUsualShare = 0.9;  // headers don't count exactly
  const double expected =
      std::min(static_cast<double>(stated.total_frames), stated.duration * stated.fps);
  return static_cast<double>(frames) < kUsualShare * expected;
}

std::string incomplete_video_warning(const Path& video) {
  return fmt::format("视频不完整，可能没有复制完：{}。将使用其中已有的画面。", shown(video));
}

bool is_cut_off_video(const Path& video) {
  constexpr size_t kShortHeader = 8, kLongHeader = 16;
  constexpr int kMostParts = 4096;
  const auto file = platform::File::open(video);
  const auto status = file ? file->status() : Result<platform::FileStatus>(fail(file.error()));
  if (!status) return false;
  uint64_t at = 0;
  for (int i = 0; i < kMostParts && at + kShortHeader <= status->size; ++i) {
    char header[kLongHeader] = {};
    if (file->read_at(at, header).value_or(0) < kShortHeader) return false;
    uint64_t size = big_endian_32(header);
    if (size == 1) size = uint64_t{big_endian_32(header + 8)} << 32 | big_endian_32(header + 12);
    if (size < kShortHeader) return false;  // the last part, which ends with the file
    if (size > status->size - at) return std::string_view(header + 4, 4) == "mdat";
    at += size;
  }
  return false;
}

Result<engines::VideoInfo> read_video_info(const engines::EnginePaths& engines, const Path& video,
                                           process::RunContext& run) {
  engines::VideoInfo info = TRY(engines::probe_video_info(engines, video, run));
  const uint64_t frames = TRY(engines::count_video_frames(engines, video, run));
  if (lacks_frames(info, frames))
    run.report({.message = incomplete_video_warning(video), .warning = true});
  info.total_frames = frames;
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
