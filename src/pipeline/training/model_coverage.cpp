#include "pipeline/training/model_coverage.h"

#include <unordered_map>

#include "reconstruction/colmap/model_reader.h"

namespace torvane::pipeline {
namespace {

using namespace reconstruction;
using presets::invalid_training_data_budget_error;

class Measurement {
 public:
  explicit Measurement(const CancelToken& cancel) : cancel_(cancel) {}

  Result<ModelCoverage> of(const Path& model, const std::vector<ColmapCameraRecord>& cameras) {
    for (const ColmapCameraRecord& camera : cameras) {
      const media::PictureSize size = {static_cast<uint32_t>(camera.width),
                                       static_cast<uint32_t>(camera.height)};
      if (camera.is_equirectangular() || size.width != camera.width || size.height != camera.height)
        return invalid_training_data_budget_error();
      camera_sizes_.emplace(camera.camera_id, size);
    }
    TRY(for_each_colmap_image(model, Observations::kRead,
                              [&](ColmapImage& image) { return add(image); }));
    TRY(for_each_colmap_point(model, [&](ColmapPoint3D& point) { return add(point); }));
    if (coverage_.observations == 0) return invalid_training_data_budget_error();
    return std::move(coverage_);
  }

 private:
  Result<> add(const ColmapImage& image) {
    TRY(cancel_.check());
    const auto camera = camera_sizes_.find(image.camera_id);
    if (camera == camera_sizes_.end() || image.image_id == 0 || image.name.empty() ||
        !names_.insert(image.name).second ||
        !observation_counts_.emplace(image.image_id, image.observations.size()).second)
      return invalid_training_data_budget_error();
    coverage_.images.push_back({image.name, camera->second});
    return {};
  }

  // An image that sees a point several times counts once.
  Result<> add(ColmapPoint3D& point) {
    TRY(cancel_.check());
    std::erase_if(point.track, [&](const ColmapTrackElement& seen) {
      const auto count = observation_counts_.find(seen.image_id);
      return count == observation_counts_.end() || seen.point2d_index >= count->second;
    });
    std::ranges::sort(point.track);
    const auto repeated = std::ranges::unique(point.track, {}, &ColmapTrackElement::image_id);
    const uint64_t observations = point.track.size() - repeated.size();
    ++coverage_.sparse_points;
    coverage_.tracked_points += observations > 0;
    coverage_.observations += observations;
    return {};
  }

  const CancelToken& cancel_;
  ModelCoverage coverage_;
  std::unordered_map<uint32_t, media::PictureSize> camera_sizes_;
  std::unordered_map<uint32_t, uint64_t> observation_counts_;  // by image
  std::set<std::string> names_;
};

}  // namespace

Result<ModelCoverage> measure_model_coverage(const Path& sparse_model, const CancelToken& cancel) {
  const auto cameras = TRY(read_colmap_cameras(sparse_model));
  auto coverage = Measurement(cancel).of(sparse_model, cameras);
  // Whatever is wrong with the files' content.
  if (!coverage && coverage.error().kind() == Error::Kind::kDamaged)
    return invalid_training_data_budget_error();
  return coverage;
}

}  // namespace torvane::pipeline
