#include "pipeline/reshoot/frozen_frame.h"

#include <cmath>
#include <set>

#include "reconstruction/colmap/validated_model.h"

namespace torvane::pipeline {

using reconstruction::ColmapImage;

bool has_same_pose(const ColmapImage& base, const ColmapImage& image, double rotation_error,
                   double translation_error) {
  double product = 0;  // a rotation has two quaternions, q and -q
  for (size_t i = 0; i < 4; ++i) product += base.rotation[i] * image.rotation[i];
  if (!(std::abs(1 - std::abs(product)) <= rotation_error)) return false;
  for (size_t i = 0; i < 3; ++i) {
    const double before = base.translation[i];
    if (!(std::abs(before - image.translation[i]) <= (std::abs(before) + 1) * translation_error))
      return false;
  }
  return true;
}

Result<bool> stands_in_same_frame(const Path& base_model, const Path& new_model,
                                  const std::vector<std::string>& pictures) {
  const auto base = TRY(reconstruction::load_validated_sparse_model(base_model));
  const auto grown = TRY(reconstruction::load_validated_sparse_model(new_model));
  std::map<std::string_view, const ColmapImage*> by_name;
  for (const ColmapImage& image : grown.images) by_name[image.name] = &image;
  const std::set<std::string_view> frozen(pictures.begin(), pictures.end());
  return std::ranges::all_of(base.images, [&](const ColmapImage& image) {
    if (!frozen.contains(image.name)) return true;
    const auto found = by_name.find(image.name);
    return found != by_name.end() && found->second->camera_id == image.camera_id &&
           has_same_pose(image, *found->second);
  });
}

}  // namespace torvane::pipeline
