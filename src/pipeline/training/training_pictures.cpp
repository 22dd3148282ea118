#include "pipeline/training/training_pictures.h"

#include <unordered_map>
#include <unordered_set>

#include "base/threads.h"
#include "engines/brush/build.h"
#include "media/pictures/colour_profile.h"
#include "media/pictures/picture_header.h"
#include "media/working_files.h"
#include "pipeline/training/undistortion.h"
#include "platform/files.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/panorama_faces.h"

namespace torvane::pipeline {
namespace {

using reconstruction::ColmapCameraRecord;
using reconstruction::ColmapImage;
using reconstruction::ColmapSparseModel;

// A second name where that is enough: trainers take all colours for those of sRGB.
Result<> place_picture(const Path& picture, const Path& destination, const CancelToken& cancel) {
  const auto profile = media::ColourProfile::of(picture);
  return profile ? media::write_in_srgb(picture, profile, destination)
                 : media::place_file(picture, destination, cancel);
}

Result<> place_pictures(const Run& run, const Path& folder, const ColmapSparseModel& model) {
  std::unordered_map<uint32_t, const ColmapCameraRecord*> cameras;
  for (const ColmapCameraRecord& camera : model.cameras) cameras.emplace(camera.camera_id, &camera);
  const Path images = run.dataset() / "images";
  run.context.report({.stage = PipelineStage::kTrainingSplats,
                      .substage = "trainingPreparation",
                      .message = "正在准备训练图片"});
  std::mutex reporting;
  uint64_t done = 0;
  const auto place = [&](size_t i) -> Result<> {
    const ColmapImage& image = model.images[i];
    const Path picture = TRY(reconstruction::resolve_contained_file(folder, image.name));
    const media::PictureSize size = media::read_picture_header(picture).size;
    const ColmapCameraRecord& camera = *cameras.at(image.camera_id);
    if (size.width != camera.width || size.height != camera.height)
      return fail("Native training image/camera dimensions mismatch");
    TRY(platform::create_folders((images / image.name).parent_path()));
    TRY(place_picture(picture, images / image.name, run.cancel()));
    const std::lock_guard lock(reporting);
    ++done;
    run.context.report(
        {.stage = PipelineStage::kTrainingSplats,
         .substage = "trainingPreparation",
         .fraction = 0.95F * static_cast<float>(done) / static_cast<float>(model.images.size()),
         .message = fmt::format("正在准备训练图片 {}/{}", done, model.images.size()),
         .current = done,
         .total = model.images.size(),
         .unit = "images"});
    return {};
  };
  return parallel_for(model.images.size(), run.cancel(), place, media::kDecodingThreads);
}

// The faces' cameras and poses behind the others, with ids of their own. Both have all points.
Result<> append_faces(ColmapSparseModel& model, ColmapSparseModel faces) {
  const auto highest = [](const auto& records, auto id) {
    return records.empty() ? 0 : std::ranges::max(records, {}, id).*id;
  };
  const uint32_t cameras = highest(model.cameras, &ColmapCameraRecord::camera_id);
  const uint32_t images = highest(model.images, &ColmapImage::image_id);
  if (cameras > UINT32_MAX - faces.cameras.size()) return fail("Camera ID overflow");
  if (images > UINT32_MAX - faces.images.size()) return fail("Image ID overflow");
  for (ColmapCameraRecord& camera : faces.cameras) {
    camera.camera_id += cameras;
    model.cameras.push_back(std::move(camera));
  }
  for (ColmapImage& image : faces.images) {
    image.image_id += images;
    image.camera_id += cameras;
    model.images.push_back(std::move(image));
  }
  return {};
}

}  // namespace

ColmapSparseModel without_panoramas(ColmapSparseModel model) {
  std::unordered_set<uint32_t> cameras, images;
  std::erase_if(model.cameras, [](const auto& camera) { return camera.is_equirectangular(); });
  for (const ColmapCameraRecord& camera : model.cameras) cameras.insert(camera.camera_id);
  std::erase_if(model.images,
                [&](const ColmapImage& image) { return !cameras.contains(image.camera_id); });
  for (const ColmapImage& image : model.images) images.insert(image.image_id);
  for (auto& point : model.points)
    std::erase_if(point.track, [&](const auto& seen) { return !images.contains(seen.image_id); });
  return model;
}

bool trainer_knows_lenses(const Run& run, const ColmapSparseModel& flat) {
  return std::ranges::all_of(flat.cameras, [&](const ColmapCameraRecord& camera) {
    return engines::is_locked_trainer_executable(run.engines,
                                                 static_cast<uint32_t>(camera.model_id));
  });
}

Result<ColmapSparseModel> place_training_pictures(const Run& run, const ColmapSparseModel& model,
                                                  bool as_they_are) {
  ColmapSparseModel placed = without_panoramas(model);
  const bool has_panoramas = placed.images.size() < model.images.size();
  Path folder = run.paths.frames_dir;
  if (!as_they_are && !placed.images.empty()) {
    auto undistorted = TRY(undistort_pictures(run, placed));
    folder = std::move(undistorted.images);
    placed = std::move(undistorted.model);
  }
  TRY(place_pictures(run, folder, placed));
  if (!has_panoramas) return placed;

  std::vector<media::FrameOrigin> records;
  for (const PreparedCapture& source : run.inputs().sources)
    records.insert(records.end(), source.panorama_records.begin(), source.panorama_records.end());
  const Path output = run.paths.work_dir / "panorama-training";
  ColmapSparseModel faces = TRY(reconstruction::write_panorama_face_model(
      model, records,
      {.panoramas = run.paths.frames_dir, .output = output, .quality = run.state.preset},
      run.context));
  TRY(place_pictures(run, output / "images", faces));
  TRY(append_faces(placed, std::move(faces)));
  return placed;
}

}  // namespace torvane::pipeline
