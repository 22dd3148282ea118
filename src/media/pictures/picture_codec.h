// Picture files to pixels, whatever their names say.
#pragma once

#include "media/pictures/picture.h"

namespace torvane::media {

// Of the two, by content.
bool is_png(std::string_view bytes);

// PNG or JPEG, by content.
Result<Picture> decode_picture(std::string_view bytes);
// With 8 bits and all four channels.
Result<Picture> decode_rgba_picture(std::string_view bytes);

// Fails for a picture that can't be read to its end. The error names it.
Result<> check_picture(const Path& path);

}  // namespace torvane::media
