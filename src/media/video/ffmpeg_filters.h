// ffmpeg's filters, which make pictures of a video's frames.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "media/frame_plan.h"
#include "media/pictures/picture_header.h"

namespace torvane::media {

// Of what the pictures are made, and what they are to be like.
struct PictureForm {
  std::string track = "v:0";  // as ffmpeg names it
  bool interlaced = false;    // perhaps: each frame says whether it is
  bool alpha = false;         // two outputs, [rgba] and [mask]
  std::optional<PictureSize> size;
  std::string colours;  // picture_colours()
};

// True for the planned frames, asked with ffmpeg's frame number n. The depth of the expression
// grows with the logarithm of the plan's length; ffmpeg can't parse deep ones.
std::string build_select_expression(const std::vector<PlannedFrame>& plan);

// The frames for which the expression is true, to be given as a file.
std::string build_selection_script(std::string_view expression, const PictureForm& form);

// So many frames a second. Without a size they are made smaller where they are large.
std::string build_rate_filters(double fps, const PictureForm& form);

}  // namespace torvane::media
