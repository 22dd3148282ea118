// COLMAP reads facts of the camera from the picture's file, so a picture that is written anew for
// it takes the original's EXIF and XMP along.
#pragma once

#include "base/cancel_token.h"
#include "media/pictures/png_codec.h"

namespace torvane::media {

// The chunks to hand to encode_png(); none when the file is no PNG or shows a picture of another
// size. A damaged PNG, and one that is written to meanwhile, fails as invalid data.
Result<std::vector<PngChunk>> read_png_camera_metadata(const Path& source, PictureSize size,
                                                       const CancelToken& cancel = {});

}  // namespace torvane::media
