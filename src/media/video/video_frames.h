// How many frames a video has, and how large they are for a viewer and for a run.
#pragma once

#include <optional>

#include "base/enumerations.h"
#include "engines/engine_paths.h"
#include "engines/video_info.h"
#include "media/pictures/picture_header.h"
#include "process/run_context.h"

namespace torvane::media {

// With the number of frames that there really are: many files state more or fewer.
Result<engines::VideoInfo> read_video_info(const engines::EnginePaths& engines, const Path& video,
                                           process::RunContext& run);

PictureSize display_size(const engines::VideoInfo& video);

// The size in which a run takes the frames of a video that is no panorama. Unknown graphics memory
// counts as little.
PictureSize working_size(const engines::VideoInfo& video, Quality quality,
                         std::optional<uint64_t> memory_mib);

}  // namespace torvane::media
