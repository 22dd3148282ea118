// What photos say of the lens that took them.
#pragma once

#include <optional>
#include <vector>

#include "base/cancel_token.h"
#include "media/pictures/picture_header.h"

namespace torvane::media {

// Whether there is a lens with this focal length, in pixels of a photo of this size, that somebody
// takes a place with.
bool is_possible_focal_length(double pixels, PictureSize size);

// EXIF's units for the resolution of a sensor: so many make a millimetre.
std::optional<double> units_per_millimetre(uint32_t unit);

// The focal length of photos from one camera, in pixels: the middle one of those that they state,
// so that one photo that says something else doesn't count. Nothing where none states a possible
// one.
Result<std::optional<double>> usual_focal_length(const std::vector<Path>& photos,
                                                 const CancelToken& cancel = {});

}  // namespace torvane::media
