#include "pipeline/artifacts/training_dataset.h"

#include <unordered_map>

#include "media/pictures/picture_header.h"
#include "platform/files.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/validated_model.h"
#include "reconstruction/colmap/validation_error.h"

namespace torvane::pipeline {

using reconstruction::ColmapCameraRecord;
using reconstruction::ColmapImage;
using reconstruction::ColmapSparseModel;

Result<ColmapSparseModel> load_dataset_model(const Path& folder, const CancelToken& cancel) {
  auto model = TRY(reconstruction::load_validated_sparse_model(folder / "sparse/0"));
  std::unordered_map<uint32_t, const ColmapCameraRecord*> cameras;
  for (const ColmapCameraRecord& camera : model.cameras) cameras.emplace(camera.camera_id, &camera);
  for (const ColmapImage& image : model.images) {
    TRY(cancel.check());
    const Path file = TRY(reconstruction::resolve_contained_file(folder / "images", image.name));
    const media::PictureSize size = media::read_picture_header(file).size;
    const ColmapCameraRecord& camera = *cameras.at(image.camera_id);
    if (size.width != camera.width || size.height != camera.height)
      return reconstruction::artifact_unavailable_error();
  }
  return model;
}

Result<LoadedDataset> load_training_dataset(const Path& folder, const CancelToken& cancel) {
  TRY(cancel.check());
  DatasetDescription description = TRY(load_dataset_description(folder));
  const TrainingDataset& dataset = description.dataset;
  if (TRY(platform::real_path(dataset.path)) != TRY(platform::real_path(folder)) ||
      dataset.max_edge == 0)
    return reconstruction::artifact_unavailable_error();

  auto model = TRY(load_dataset_model(folder, cancel));
  if (std::ranges::find(model.images, dataset.reference, &ColmapImage::name) == model.images.end())
    return reconstruction::artifact_unavailable_error();
  return LoadedDataset{.description = std::move(description), .model = std::move(model)};
}

uint32_t longest_edge(const ColmapSparseModel& model) {
  uint64_t edge = 0;
  for (const ColmapCameraRecord& camera : model.cameras)
    edge = std::max({edge, camera.width, camera.height});
  return static_cast<uint32_t>(edge);
}

}  // namespace torvane::pipeline
