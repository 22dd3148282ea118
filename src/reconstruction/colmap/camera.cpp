#include "reconstruction/colmap/camera.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "base/numbers.h"
#include "base/text.h"

namespace torvane::reconstruction {
namespace {

using enum ColmapCameraModel;

constexpr CameraModelLayout kModels[] = {
    {kSimplePinhole, "SIMPLE_PINHOLE", 3, 1, true},
    {kPinhole, "PINHOLE", 4, 2, true},
    {kSimpleRadial, "SIMPLE_RADIAL", 4, 1, true},
    {kRadial, "RADIAL", 5, 1, true},
    {kOpenCv, "OPENCV", 8, 2, true},
    {kOpenCvFisheye, "OPENCV_FISHEYE", 8, 2, false},
    {kFullOpenCv, "FULL_OPENCV", 12, 2, true},
    {kFov, "FOV", 5, 2, false},
    {kSimpleRadialFisheye, "SIMPLE_RADIAL_FISHEYE", 4, 1, false},
    {kRadialFisheye, "RADIAL_FISHEYE", 5, 1, false},
    {kThinPrismFisheye, "THIN_PRISM_FISHEYE", 12, 2, false},
    {kRadTanThinPrismFisheye, "RAD_TAN_THIN_PRISM_FISHEYE", 16, 2, false},
    {kEquirectangular, "EQUIRECTANGULAR", 2, 0, false},
};

const CameraModelLayout* find(auto key, auto member) {
  const auto found = std::ranges::find(kModels, key, member);
  return found == std::end(kModels) ? nullptr : found;
}

}  // namespace

const CameraModelLayout* find_camera_model(int32_t id) {
  return find(static_cast<ColmapCameraModel>(id), &CameraModelLayout::id);
}
const CameraModelLayout* find_camera_model(std::string_view name) {
  return find(name, &CameraModelLayout::name);
}

Result<> validate_colmap_cameras(std::span<const ColmapCameraRecord> cameras) {
  std::set<uint32_t> seen;
  for (const ColmapCameraRecord& camera : cameras)
    if (camera.camera_id == 0 || !seen.insert(camera.camera_id).second || camera.width == 0 ||
        camera.height == 0 || !all_finite(camera.params))
      return damaged("Invalid COLMAP camera data");
  return {};
}

bool camera_is_plausible(const ColmapCameraRecord& camera) {
  const CameraModelLayout& layout = camera.layout();
  if (!layout.perspective) return true;
  const auto& params = camera.params;
  const double width = camera.width, height = camera.height;
  if (width == 0 || height == 0 || params.size() < layout.distortion_begin() || !all_finite(params))
    return false;

  const auto within = [](double least, double most) {
    return [=](double value) { return value >= least && value <= most; };
  };
  const double larger = std::max(width, height);
  const auto principal = params.begin() + layout.focal_count;
  const auto distortion = params.begin() + layout.distortion_begin();
  return std::all_of(params.begin(), principal,
                     [&](double focal) { return within(0.1, 10)(focal / larger); }) &&
         within(0, width)(principal[0]) && within(0, height)(principal[1]) &&
         std::all_of(distortion, params.end(), within(-1, 1));
}

std::string format_camera_params_csv(std::span<const double> params) {
  std::vector<std::string> texts;
  for (double value : params) texts.push_back(plain_number(value));
  return join(texts, ",");
}

}  // namespace torvane::reconstruction
