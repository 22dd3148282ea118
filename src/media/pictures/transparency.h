// What COLMAP is given for a picture with transparent parts: the picture over black, and a mask.
#pragma once

#include "base/cancel_token.h"
#include "media/pictures/picture.h"

namespace torvane::media {

// Some pixel is not fully opaque.
bool has_transparency(const Picture& picture);

// With 8 bits and all four channels.
Picture as_rgba(Picture picture);

// RGB with the picture's depth, every channel weighted by the pixel's alpha.
Result<Picture> flattened_over_black(const Picture& picture, const CancelToken& cancel = {});

// Grey with 8 bits: 255 where the picture is at least half opaque, else 0.
Picture alpha_mask(const Picture& picture);
// The mask of a picture without transparency.
Picture opaque_mask(PictureSize size);

// Fails unless the file is a mask for a picture of this stored size: grey, 8 bits, nothing but 0
// and 255. Gives the mask.
Result<Picture> validate_colmap_mask(const Path& mask, PictureSize size);

}  // namespace torvane::media
