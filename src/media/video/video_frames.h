// How many frames a video has, and how large they are for a viewer and for a run.
#pragma once

#include <optional>
#include <string>

#include "base/enumerations.h"
#include "engines/engine_paths.h"
#include "engines/video_info.h"
#include "media/pictures/picture_header.h"
#include "process/run_context.h"

namespace torvane::media {

// So many frames are clearly fewer than the video should have: it was not copied to its end, or is
// damaged. What was only cut away from its ends is no loss.
bool lacks_frames(const engines::VideoInfo& stated, uint64_t frames);
std::string incomplete_video_warning(const Path& video);

// The file ends before its pictures do. Reads only where its parts begin.
bool is_cut_off_video(const Path& video);

// With the number of frames that there really are: many files state more or fewer. Warns of a video
// that lacks some.
Result<engines::VideoInfo> read_video_info(const engines::EnginePaths& engines, const Path& video,
                                           process::RunContext& run);

PictureSize display_size(const engines::VideoInfo& video);

// The size in which a run takes the frames of a video that is no panorama. Unknown graphics memory
// counts as little.
PictureSize working_size(const engines::VideoInfo& video, Quality quality,
                         std::optional<uint64_t> memory_mib);

}  // namespace torvane::media
