// How ffmpeg is told which frames of a video to write.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "media/frame_plan.h"
#include "media/pictures/picture_header.h"

namespace torvane::media {

// The plan in the order of the video. Refuses an empty one, one frame twice, and a time that is no
// number.
Result<std::vector<PlannedFrame>> validate_exact_plan(const std::vector<PlannedFrame>& plan);

// True for the planned frames, asked with ffmpeg's frame number n. The depth of the expression
// grows with the logarithm of the plan's length; ffmpeg can't parse deep ones.
std::string build_select_expression(const std::vector<PlannedFrame>& plan);

// The filter graph, to be given as a file. With alpha it has two outputs, [rgba] and [mask]; the
// mask is 255 where a pixel is at least half opaque, else 0.
std::string build_selection_script(std::string_view expression, bool alpha,
                                   const std::optional<PictureSize>& size);
// The part of it that makes picture and mask of what stands before.
inline constexpr std::string_view kAlphaSplit =
    ",format=rgba,split=2[rgba][masksrc];[masksrc]alphaextract,"
    "lut=y='if(gte(val\\,128)\\,255\\,0)',format=gray[mask]";

}  // namespace torvane::media
