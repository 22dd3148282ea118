// "manifest.json" beside the training images of panoramas: which face of which panorama each is.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "json/type.h"

namespace torvane::reconstruction {

// One side of the cube around the place of a panorama.
struct PanoramaFace {
  std::string face;        // "front", "back", "left", "right", "up" or "down"
  std::string image_name;  // in the model of the faces
  uint32_t image_id = 0;
  // The panorama in the model that the faces' poses come from.
  uint32_t erp_image_id = 0;
  std::string erp_name;
  // Where the panorama came from.
  std::string batch_id;
  std::string source_name;
  std::string source_sha256;
  uint64_t source_frame_index = 0;
  std::optional<uint64_t> source_image_index;  // of a photo
  std::optional<double> timestamp_seconds;     // of a video's frame
  std::optional<int64_t> pts;
  std::optional<uint8_t> orientation;
  std::array<double, 4> qvec = {1, 0, 0, 0};  // w, x, y, z
  std::array<double, 3> tvec = {};

  bool operator==(const PanoramaFace&) const = default;
  static const json::Type& json();
};

struct PanoramaManifest {
  uint32_t recipe_version = 2;
  std::optional<std::string> reference_image;
  std::vector<PanoramaFace> faces;

  bool operator==(const PanoramaManifest&) const = default;
  static const json::Type& json();
};

// The front face that stands for all: the one that the manifest names, else the first photo's or
// the earliest frame's. Null when there is none.
const PanoramaFace* reference_face(const PanoramaManifest& manifest);

}  // namespace torvane::reconstruction
