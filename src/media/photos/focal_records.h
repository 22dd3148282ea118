// Focal lengths that were taken from the metadata of PNG pictures, so that a run that goes on can
// use them again while the same pictures are in place.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "json/type.h"

namespace torvane::media {

struct FocalCheckpoint {
  uint32_t version = 1;
  std::string image_name;
  std::string sha256;
  uint32_t width = 0;
  uint32_t height = 0;
  // As COLMAP's SIMPLE_RADIAL camera has them: focal length, centre x and y, distortion.
  std::vector<double> camera_params;

  bool operator==(const FocalCheckpoint&) const = default;
  static const json::Type& json();
};

// One group of a source's pictures that share a camera.
struct FocalRecord {
  std::string source_id;
  uint64_t group_index = 0;
  FocalCheckpoint checkpoint;
  // As the picture's metadata has them.
  std::string raw_focal_length;
  std::string raw_x_resolution;
  uint32_t unit = 0;

  bool operator==(const FocalRecord&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::media
