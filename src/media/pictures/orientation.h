// Which way up a photo is shown.
#pragma once

#include "media/pictures/image_projection.h"
#include "media/pictures/picture.h"

namespace torvane::media {

// EXIF's, 1 to 8, for photos that are worked on as they are shown. Where a PNG's EXIF is damaged or
// says two things, it fails as unsupported_panorama_folder_error().
Result<uint8_t> resolve_image_orientation(const ImageProjectionInfo& image);

// The picture as it is shown.
Picture upright(Picture stored, uint8_t orientation);

}  // namespace torvane::media
