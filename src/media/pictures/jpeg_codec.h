// JPEG files to pixels and back.
#pragma once

#include "media/pictures/picture.h"

namespace torvane::media {

// With 3 channels, or 4 where an opaque alpha is wanted. The four inks of printers become colours.
// A picture that ends too soon is refused: damaged ones do so wherever the damage is.
Result<Picture> decode_jpeg(std::string_view bytes, int channels = 3);
// Whether that would succeed, in less time and memory.
Result<> check_jpeg(std::string_view bytes);

// RGB with 8 bits, almost without loss. The block of EXIF may be empty.
Result<std::string> encode_jpeg(const Picture& picture, std::string_view exif);

}  // namespace torvane::media
