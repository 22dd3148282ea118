// How much a picture shows: its pixels without the fully transparent ones.
#pragma once

#include <optional>

#include "base/cancel_token.h"
#include "media/pictures/picture_header.h"

namespace torvane::media {

struct VisiblePixels {
  PictureSize stored_size;
  uint64_t count = 0;
};

// As the picture is, or after reducing its longer side to `longer_edge`. Only a PNG with
// transparency is decoded for it.
Result<VisiblePixels> count_visible_pixels(const Path& path, std::optional<uint32_t> longer_edge,
                                           const CancelToken& cancel = {});

}  // namespace torvane::media
