// ffmpeg's command lines for writing frames.
#pragma once

#include <string>
#include <vector>

#include "base/paths.h"
#include "media/video/ffmpeg_filters.h"

namespace torvane::media {

// Where one run of ffmpeg writes.
struct ExtractionFiles {
  Path frames;
  Path masks;
  Path script;
  Path frame_statistics;
  Path mask_statistics;
};

std::vector<std::string> build_exact_extraction_args(const Path& video,
                                                     const ExtractionFiles& files,
                                                     const PictureForm& form);
std::vector<std::string> build_ffmpeg_extract_args(const Path& video, const ExtractionFiles& files,
                                                   double fps, const PictureForm& form);

}  // namespace torvane::media
