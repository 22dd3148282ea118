// Pictures in another size.
#pragma once

#include "base/cancel_token.h"
#include "media/pictures/picture.h"

namespace torvane::media {

// By the Lanczos filter of radius 3, each channel for itself. The sides of the new size are at
// least 1.
Result<Picture> resized(const Picture& picture, PictureSize size, const CancelToken& cancel = {});

}  // namespace torvane::media
