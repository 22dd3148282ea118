// COLMAP doesn't read the focal length of PNG photos: the stage find_focal_lengths() does, and here
// the next one gets what COLMAP is told.
#pragma once

#include "media/photos/focal_records.h"

namespace torvane::pipeline {

// The camera of a source's photos, as COLMAP's options take it; nothing without a record. Groups
// count as find_source_cameras() numbers them.
std::optional<std::string> focal_camera_params(const std::vector<media::FocalRecord>& records,
                                               std::string_view source_id, uint64_t group);

}  // namespace torvane::pipeline
