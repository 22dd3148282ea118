#include "media/capture_preview.h"

#include "engines/probe.h"
#include "engines/video_formats.h"
#include "media/video/picture_colours.h"
#include "platform/temporary_folder.h"

namespace torvane::media {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view kSquarePixels = "scale=iw*sar:ih,";
constexpr std::string_view kSize = "scale=w=320:h=320:force_original_aspect_ratio=decrease";
constexpr std::string_view kJpegColours = ",scale=out_range=full,format=yuvj420p";

// `input` is what stands before the file.
std::vector<uint8_t> preview(const engines::EnginePaths& engines, std::vector<std::string> input,
                             const Path& file, uint32_t track, std::string_view filters,
                             const CancelToken& cancel) {
  const auto path = platform::absolute_path(file);
  if (!path) return {};
  // What an engine prints is kept as text only.
  const platform::TemporaryFolder folder;
  const Path picture = folder.path() / "preview.jpg";
  std::vector<std::string> arguments = {"-v", "error", "-nostdin"};
  arguments.insert(arguments.end(), input.begin(), input.end());
  arguments.insert(
      arguments.end(),
      {"-i", path->native(), "-map", fmt::format("0:{}", track), "-frames:v", "1", "-vf",
       fmt::format("{}{}", filters, kJpegColours), "-q:v", "5", "-f", "mjpeg", picture.native()});
  const auto output = engines::run_probe(
      {.executable = engines.ffmpeg, .arguments = std::move(arguments), .time_limit = 20s}, cancel);
  if (!output || !output->success()) return {};
  const auto bytes = platform::read_file(picture);
  if (!bytes) return {};
  return {bytes->begin(), bytes->end()};
}

}  // namespace

std::vector<uint8_t> preview_of_video(const engines::EnginePaths& engines, const Path& video,
                                      const engines::VideoProbe& probe, const CancelToken& cancel) {
  return preview(engines,
                 {"-format_whitelist", engines::kVideoFormats, "-ss",
                  fmt::format("{:.3f}", probe.info.duration / 3)},
                 video, probe.track,
                 fmt::format("{}{}{}", kSquarePixels, kSize, picture_colours(probe.said, false)),
                 cancel);
}

std::vector<uint8_t> preview_of_photo(const engines::EnginePaths& engines, const Path& photo,
                                      const CancelToken& cancel) {
  // A % in its name is no number.
  return preview(engines, {"-f", "image2", "-pattern_type", "none"}, photo, 0, kSize, cancel);
}

}  // namespace torvane::media
