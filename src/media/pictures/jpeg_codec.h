// JPEG files to pixels.
#pragma once

#include "media/pictures/picture.h"

namespace torvane::media {

// With 3 channels, or 4 where an opaque alpha is wanted. A picture that was cut off is refused, and
// so are the four inks of printers.
Result<Picture> decode_jpeg(std::string_view bytes, int channels = 3);

}  // namespace torvane::media
