#include "media/video/ffmpeg_arguments.h"

#include "engines/video_formats.h"
#include "media/video/frame_statistics.h"

namespace torvane::media {
namespace {

using Arguments = std::vector<std::string>;

Arguments operator+(Arguments a, const Arguments& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

// Where a video changes its size, ffmpeg would begin the filters anew and count from 0 again.
Arguments head(const Path& video) {
  return {"-hide_banner",
          "-nostdin",
          "-nostats",
          "-y",
          "-reinit_filter",
          "0",
          "-format_whitelist",
          engines::kVideoFormats,
          "-i",
          video.native()};
}

// ffmpeg writes numbers for % in a file's whole path.
std::string numbered(const Path& folder, std::string_view name) {
  std::string pattern;
  for (char c : folder.native()) pattern += c == '%' ? std::string("%%") : std::string(1, c);
  return pattern + "/" + std::string(name);
}

Arguments png_output(std::string_view stream, std::string_view pixel_format) {
  return {"-map", std::string(stream), "-c:v", "png", "-pix_fmt", std::string(pixel_format)};
}

Arguments statistics(const Path& file) {
  return {"-fps_mode",   "passthrough",        "-stats_enc_pre",
          file.native(), "-stats_enc_pre_fmt", kFrameStatisticsFormat};
}

// By itself ffmpeg would take the one with most pixels.
Arguments track(const PictureForm& form) { return {"-map", "0:" + form.track}; }

const Arguments kFromOne = {"-start_number", "1"};
const Arguments kProgress = {"-progress", "pipe:1"};

}  // namespace

Arguments build_exact_extraction_args(const Path& video, const ExtractionFiles& files,
                                      const PictureForm& form) {
  if (!form.alpha) {
    return head(video) + track(form) + Arguments{"-/filter:v", files.script.native()} +
           statistics(files.frame_statistics) + Arguments{"-q:v", "2"} + kFromOne +
           Arguments{numbered(files.frames, "frame_%06d.jpg")} + kProgress;
  }
  return head(video) + Arguments{"-/filter_complex", files.script.native()} +
         png_output("[rgba]", "rgba") + statistics(files.frame_statistics) + kFromOne +
         Arguments{numbered(files.frames, "frame_%06d.png")} + png_output("[mask]", "gray") +
         statistics(files.mask_statistics) + kFromOne +
         Arguments{numbered(files.masks, "frame_%06d.png.png")} + kProgress;
}

Arguments build_ffmpeg_extract_args(const Path& video, const ExtractionFiles& files, double fps,
                                    const PictureForm& form) {
  const std::string filters = build_rate_filters(fps, form);
  if (!form.alpha) {
    return head(video) + track(form) + Arguments{"-vf", filters, "-q:v", "2"} + kFromOne +
           Arguments{numbered(files.frames, "frame_%06d.jpg")} + kProgress;
  }
  return head(video) + Arguments{"-filter_complex", filters} + png_output("[rgba]", "rgba") +
         kFromOne + Arguments{numbered(files.frames, "frame_%06d.png")} +
         png_output("[mask]", "gray") + kFromOne +
         Arguments{numbered(files.masks, "frame_%06d.png.png")} + kProgress;
}

}  // namespace torvane::media
