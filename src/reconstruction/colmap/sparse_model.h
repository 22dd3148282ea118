// A COLMAP sparse model in memory: cameras, the images that were registered, and the 3D points that
// they see. Lists keep the order of the files.
#pragma once

#include <array>
#include <string>

#include "reconstruction/colmap/camera.h"

namespace torvane::reconstruction {

// A feature of an image, in pixels.
struct ColmapObservation {
  static constexpr uint64_t kNoPoint = ~uint64_t{0};

  double x = 0, y = 0;
  uint64_t point3d_id = kNoPoint;

  bool has_point() const { return point3d_id != kNoPoint; }
  bool operator==(const ColmapObservation&) const = default;
};

struct ColmapImage {
  uint32_t image_id = 0;
  uint32_t camera_id = 0;
  std::string name;  // path below the folder of images
  // From the world to the camera. The rotation is w, x, y, z.
  std::array<double, 4> rotation = {1, 0, 0, 0};
  std::array<double, 3> translation = {};
  std::vector<ColmapObservation> observations;

  bool operator==(const ColmapImage&) const = default;
};

// The observation of an image that shows a point.
struct ColmapTrackElement {
  uint32_t image_id = 0;
  uint32_t point2d_index = 0;

  auto operator<=>(const ColmapTrackElement&) const = default;
};

struct ColmapPoint3D {
  uint64_t point3d_id = 0;
  std::array<double, 3> position = {};
  std::array<uint8_t, 3> color = {};
  double error = 0;
  std::vector<ColmapTrackElement> track;

  bool operator==(const ColmapPoint3D&) const = default;
};

struct ColmapSparseModel {
  std::vector<ColmapCameraRecord> cameras;
  std::vector<ColmapImage> images;
  std::vector<ColmapPoint3D> points;

  bool operator==(const ColmapSparseModel&) const = default;
};

}  // namespace torvane::reconstruction
