// JPEG files to pixels.
#pragma once

#include "media/pictures/picture.h"

namespace torvane::media {

// RGB. A picture that was cut off is refused, and so are the four inks of printers.
Result<Picture> decode_jpeg(std::string_view bytes);

}  // namespace torvane::media
