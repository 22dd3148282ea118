// Pictures in another size.
#pragma once

#include "base/cancel_token.h"
#include "media/pictures/picture.h"

namespace torvane::media {

enum class ResizeFilter {
  kLanczos,  // of radius 3
  kTriangle,
};

// Each channel for itself. The sides of the new size are at least 1.
Result<Picture> resized(const Picture& picture, PictureSize size, const CancelToken& cancel = {},
                        ResizeFilter filter = ResizeFilter::kLanczos);

}  // namespace torvane::media
