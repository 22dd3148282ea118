#include "reconstruction/colmap/panorama_faces.h"

#include "base/sha256.h"
#include "base/threads.h"
#include "json/json.h"
#include "media/panorama_sizes.h"
#include "media/pictures/cube_faces.h"
#include "media/pictures/image_projection.h"
#include "media/pictures/picture_codec.h"
#include "media/pictures/png_codec.h"
#include "media/working_files.h"
#include "platform/files.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_writer.h"
#include "reconstruction/colmap/panorama_manifest.h"
#include "reconstruction/rotation.h"

namespace torvane::reconstruction {
namespace {

using media::FrameOrigin;
using media::kCubeFaces;
using media::PictureSize;

// A panorama with its place in the model.
struct Panorama {
  const ColmapImage* image = nullptr;
  const FrameOrigin* record = nullptr;
  PictureSize size;
  uint32_t face_size = 0;
};

std::string folder_name(size_t index) { return fmt::format("frame_{:010}", index); }

Result<std::pair<PictureSize, uint32_t>> sizes_of(const ColmapCameraRecord& camera,
                                                  const PanoramaFaceOptions& options) {
  const double width = camera.width, height = camera.height;
  if (camera.width != 2 * camera.height || camera.params != std::vector{width, height} ||
      camera.width > std::numeric_limits<uint32_t>::max())
    return fail("Invalid ERP camera");
  const PictureSize size{.width = static_cast<uint32_t>(camera.width),
                         .height = static_cast<uint32_t>(camera.height)};
  TRY(media::check_panorama_size(size));
  const uint32_t face_size = media::plan_panorama_sizes(size.width, options.quality).face_size;
  if (face_size == 0) return fail("Invalid panorama face size");
  return std::pair(size, face_size);
}

// In the records' order.
Result<std::vector<Panorama>> find_panoramas(const ColmapSparseModel& model,
                                             const std::vector<FrameOrigin>& records,
                                             const PanoramaFaceOptions& options) {
  std::map<uint32_t, std::pair<PictureSize, uint32_t>> sizes;  // by camera
  for (const ColmapCameraRecord& camera : model.cameras)
    if (camera.is_equirectangular()) sizes[camera.camera_id] = TRY(sizes_of(camera, options));
  std::map<std::string_view, const ColmapImage*> images;
  for (const ColmapImage& image : model.images)
    if (sizes.contains(image.camera_id)) images[image.name] = &image;

  std::vector<Panorama> panoramas;
  for (const FrameOrigin& record : records) {
    const auto found = images.find(record.prepared_name);
    if (found == images.end()) continue;
    const auto& [size, face_size] = sizes[found->second->camera_id];
    panoramas.push_back({found->second, &record, size, face_size});
    images.erase(found);
  }
  constexpr size_t kMostPanoramas = std::numeric_limits<uint32_t>::max() / kCubeFaces.size();
  if (panoramas.size() > kMostPanoramas) return fail("Face count overflow");
  if (panoramas.empty() || !images.empty()) return fail("Incomplete panorama batch/source mapping");
  return panoramas;
}

// Makes the pictures.
class FaceWriter {
 public:
  FaceWriter(const std::vector<Panorama>& panoramas, const PanoramaFaceOptions& options,
             process::RunContext& run)
      : panoramas_(panoramas),
        options_(options),
        images_(options.output / "images"),
        run_(run),
        is_video_(panoramas.front().record->timestamp_seconds.has_value()) {}

  // Those of one size together, since they have the same way from face to panorama.
  Result<> write_all() {
    std::map<std::pair<uint32_t, uint32_t>, std::vector<size_t>> by_size;
    for (size_t i = 0; i < panoramas_.size(); ++i)
      by_size[{panoramas_[i].size.width, panoramas_[i].face_size}].push_back(i);
    for (const auto& [size, indices] : by_size) {
      const Panorama& first = panoramas_[indices.front()];
      std::once_flag needed;
      std::optional<media::CubeFaceRenderer> renderer;
      const auto write = [&](size_t k) {
        return write_faces(indices[k], [&]() -> const media::CubeFaceRenderer& {
          std::call_once(needed, [&] { renderer.emplace(first.size, first.face_size); });
          return *renderer;
        });
      };
      at_once_ = std::min(indices.size(), media::panoramas_at_once(first.size));
      TRY(parallel_for(indices.size(), run_.cancel, write, at_once_));
    }
    return {};
  }

 private:
  Result<> write_faces(size_t index,
                       const std::function<const media::CubeFaceRenderer&()>& renderer) {
    const Panorama& panorama = panoramas_[index];
    const Path source = TRY(resolve_contained_file(options_.panoramas, panorama.image->name));
    const std::string bytes = TRY(platform::read_file(source, media::kPictureMemoryLimit));
    const std::string key = fmt::format("reshoot-v2:{}:{}:{}", sha256_text(bytes),
                                        panorama.face_size, media::kFaceFieldOfView);
    const Path folder = images_ / folder_name(index);
    if (are_complete(folder, key, panorama.face_size)) {
      report(kCubeFaces.size());
      return {};
    }
    Path partial = folder;
    partial += ".partial";
    const Result<> made = render(bytes, panorama, renderer(), partial, key);
    if (!made) {
      (void)platform::remove_tree(partial);
      return made;
    }
    TRY(platform::remove_tree(folder));
    return platform::rename_replacing(partial, folder);
  }

  static bool are_complete(const Path& folder, const std::string& key, uint32_t face_size) {
    const PictureSize size{.width = face_size, .height = face_size};
    return platform::read_file(folder / "complete") == key &&
           std::ranges::all_of(kCubeFaces, [&](const media::CubeFace& face) {
             return media::read_picture_header(face_path(folder, face)).size == size;
           });
  }

  static Path face_path(const Path& folder, const media::CubeFace& face) {
    return folder / fmt::format("{}.png", face.name);
  }

  Result<> render(const std::string& bytes, const Panorama& panorama,
                  const media::CubeFaceRenderer& renderer, const Path& folder,
                  const std::string& key) {
    TRY(platform::remove_tree(folder));
    TRY(platform::create_folders(folder));
    const media::Picture picture = TRY(media::decode_rgba_picture(bytes));
    if (picture.size != panorama.size) return fail("ERP image/camera dimensions differ");
    const auto write = [&](size_t k) -> Result<> {
      const media::Picture face = TRY(renderer.render(picture, kCubeFaces[k], run_.cancel));
      TRY(platform::write_new_file(face_path(folder, kCubeFaces[k]), TRY(media::encode_png(face))));
      report(1);
      return {};
    };
    // Where memory allows for few panoramas at once, the other cores work on their faces.
    const size_t cores = std::max(1u, std::thread::hardware_concurrency());
    TRY(parallel_for(kCubeFaces.size(), run_.cancel, write, (cores + at_once_ - 1) / at_once_));
    return platform::write_new_file(folder / "complete", key);
  }

  void report(size_t faces) {
    const std::lock_guard lock(reporting_);
    done_ += faces;
    const size_t total = panoramas_.size() * kCubeFaces.size();
    run_.report({.stage = PipelineStage::kTrainingSplats,
                 .substage = is_video_ ? "panoramaFaces" : "panoramaImageFaces",
                 .fraction = 0.95f * done_ / total,
                 .message = fmt::format("正在准备训练图片：{} {}/{}，六面图片 {}/{}",
                                        is_video_ ? "全景帧" : "全景图片",
                                        done_ / kCubeFaces.size(), panoramas_.size(), done_, total),
                 .current = done_,
                 .total = total,
                 .unit = "images"});
  }

  const std::vector<Panorama>& panoramas_;
  const PanoramaFaceOptions& options_;
  const Path images_;
  process::RunContext& run_;
  const bool is_video_;
  size_t at_once_ = 1;
  std::mutex reporting_;
  size_t done_ = 0;
};

// The faces' poses, and a camera for each size of face.
ColmapSparseModel face_model(const std::vector<Panorama>& panoramas,
                             const std::vector<ColmapPoint3D>& points) {
  ColmapSparseModel model;
  std::map<uint32_t, uint32_t> cameras;  // by size of face
  for (const Panorama& panorama : panoramas) {
    const uint32_t size = panorama.face_size;
    const auto [camera, is_new] = cameras.emplace(size, cameras.size() + 1);
    const double focal = media::face_focal_length(size), centre = size / 2.0;
    if (is_new)
      model.cameras.push_back({camera->second,
                               ColmapCameraModel::kPinhole,
                               size,
                               size,
                               {focal, focal, centre, centre}});

    const std::string folder = folder_name(model.images.size() / kCubeFaces.size());
    const auto& [w, x, y, z] = panorama.image->rotation;
    for (const media::CubeFace& face : kCubeFaces) {
      const auto& [face_w, face_x, face_y, face_z] = face.rotation;
      const Quaternion to_face = {face_x, face_y, face_z, face_w};
      const Quaternion rotation = normalized(multiply(to_face, {x, y, z, w}));
      model.images.push_back(
          {.image_id = static_cast<uint32_t>(model.images.size() + 1),
           .camera_id = camera->second,
           .name = fmt::format("{}/{}.png", folder, face.name),
           .rotation = {rotation[3], rotation[0], rotation[1], rotation[2]},
           .translation = rotate_by_quaternion(to_face, panorama.image->translation)});
    }
  }
  for (const ColmapPoint3D& point : points)
    model.points.push_back({.point3d_id = point.point3d_id,
                            .position = point.position,
                            .color = point.color,
                            .error = point.error});
  return model;
}

PanoramaManifest manifest_of(const std::vector<Panorama>& panoramas,
                             const ColmapSparseModel& faces) {
  PanoramaManifest manifest{.reference_image = faces.images.front().name};
  for (size_t i = 0; i < faces.images.size(); ++i) {
    const ColmapImage& image = faces.images[i];
    const auto& [panorama, record, size, face_size] = panoramas[i / kCubeFaces.size()];
    PanoramaFace face{.face = std::string(kCubeFaces[i % kCubeFaces.size()].name),
                      .image_name = image.name,
                      .image_id = image.image_id,
                      .erp_image_id = panorama->image_id,
                      .erp_name = panorama->name,
                      .batch_id = record->batch_id,
                      .source_name = record->source_name,
                      .source_sha256 = record->source_sha256,
                      .source_frame_index = record->source_index,
                      .timestamp_seconds = record->timestamp_seconds,
                      .pts = record->pts,
                      .orientation = record->orientation,
                      .qvec = image.rotation,
                      .tvec = image.translation};
    if (!record->timestamp_seconds) face.source_image_index = record->source_index;
    manifest.faces.push_back(std::move(face));
  }
  return manifest;
}

}  // namespace

Result<ColmapSparseModel> write_panorama_face_model(const ColmapSparseModel& model,
                                                    const std::vector<FrameOrigin>& records,
                                                    const PanoramaFaceOptions& options,
                                                    process::RunContext& run) {
  const std::vector<Panorama> panoramas = TRY(find_panoramas(model, records, options));
  TRY(platform::create_folders(options.output / "images"));
  TRY(FaceWriter(panoramas, options, run).write_all());

  ColmapSparseModel faces = face_model(panoramas, model.points);
  TRY(write_colmap_model_binary(faces, options.output / "sparse/0"));
  TRY(media::write_working_file(options.output / "manifest.json",
                                TRY(json::pretty_text(manifest_of(panoramas, faces)))));
  TRY(media::write_working_file(
      options.output / "signature.json",
      fmt::format("[1,\"{}\",{}]", name_of(options.quality), records.size())));
  return faces;
}

}  // namespace torvane::reconstruction
