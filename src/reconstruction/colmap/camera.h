// The cameras of a COLMAP model.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace torvane::reconstruction {

// The camera models that this system knows, by COLMAP's numbers.
enum class ColmapCameraModel : int32_t {
  kSimplePinhole,
  kPinhole,
  kSimpleRadial,
  kRadial,
  kOpenCv,
  kOpenCvFisheye,
  kFullOpenCv,
  kFov,
  kSimpleRadialFisheye,
  kRadialFisheye,
  kThinPrismFisheye,
  kRadTanThinPrismFisheye,
  kEquirectangular = 17,  // its parameters are width and height
};

// All models but the equirectangular one begin with their focal lengths (one, or x and y) and the
// principal point (x, y); distortion follows.
struct CameraModelLayout {
  ColmapCameraModel id;
  std::string_view name;  // as COLMAP writes it
  size_t param_count;
  size_t focal_count;
  bool perspective;  // a flat picture, without a fisheye's projection

  size_t distortion_begin() const { return focal_count + 2; }
};

// Null when it is unknown.
const CameraModelLayout* find_camera_model(int32_t id);
const CameraModelLayout* find_camera_model(std::string_view name);

struct ColmapCameraRecord {
  uint32_t camera_id = 0;
  ColmapCameraModel model_id = ColmapCameraModel::kPinhole;
  uint64_t width = 0, height = 0;
  std::vector<double> params;

  const CameraModelLayout& layout() const { return *find_camera_model(static_cast<int>(model_id)); }
  bool is_equirectangular() const { return model_id == ColmapCameraModel::kEquirectangular; }
  bool operator==(const ColmapCameraRecord&) const = default;
};

// Every camera has an id of its own, a size and finite parameters.
Result<> validate_colmap_cameras(std::span<const ColmapCameraRecord> cameras);

// The mapper found a camera that can exist: focal length, principal point and distortion lie within
// sane limits. Only perspective cameras are tested; all others pass.
bool camera_is_plausible(const ColmapCameraRecord& camera);

// "500,320,240,0": the form in which COLMAP's options take parameters.
std::string format_camera_params_csv(std::span<const double> params);

}  // namespace torvane::reconstruction
