// The focal length that a PNG's metadata tells. COLMAP doesn't take it from there, so whoever wants
// it used hands COLMAP the camera.
//
// Only a picture that speaks plainly is believed: one XMP packet gives the focal length and the
// sensor's resolution, and nothing else in the file says anything about camera or orientation.
// Everything else, a file that can't be read among it, gives nothing.
#pragma once

#include <optional>

#include "engines/colmap/png_focal_image.h"
#include "media/photos/focal_records.h"
#include "media/working_images.h"

namespace torvane::media {

// The record's source and group are left to the caller. `name` is COLMAP's name for the picture.
std::optional<FocalRecord> read_png_focal_length(const std::string& name, const Path& picture);

// Reads it for a working image of COLMAP's, from the metadata of its frame. The digest is that of
// the working image, which must belong to the frame and its mask.
std::optional<FocalRecord> read_working_image_focal_length(const std::string& name,
                                                           const WorkingImages& images,
                                                           const CancelToken& cancel = {});

// What COLMAP has to be told of the camera that took these working images: what the first of them
// says, when the COLMAP is the known build. Others may find it out by themselves.
std::optional<FocalRecord> find_focal_length_for_colmap(const Path& colmap,
                                                        const WorkingImages& images,
                                                        const engines::ImageNames& names,
                                                        const CancelToken& cancel);

}  // namespace torvane::media
