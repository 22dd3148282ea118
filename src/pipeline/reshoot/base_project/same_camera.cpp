#include "pipeline/reshoot/base_project/same_camera.h"

#include <cmath>

#include "media/video/video_frames.h"
#include "pipeline/reshoot/base_project/own_capture.h"
#include "reconstruction/colmap/model_reader.h"

namespace torvane::pipeline {
namespace {

using media::PictureSize;

// COLMAP refines the lens after the database was written: only the sizes there can be compared, and
// have been (validate_base_project).
Result<BaseProjectInspection> inspect_single_camera(const ValidatedBaseProject& source) {
  const auto cameras = TRY(reconstruction::read_colmap_cameras(source.sparse_model));
  if (std::ranges::any_of(cameras, &reconstruction::ColmapCameraRecord::is_equirectangular))
    return fail("全景项目暂不支持高清补拍。");
  const auto images = TRY(reconstruction::read_colmap_images(source.sparse_model));
  for (const reconstruction::ColmapImage& image : images)
    if (image.camera_id != cameras.front().camera_id)
      return fail("原项目包含多个相机，暂时不能进行同相机增量补拍");
  BaseProjectInspection project = TRY(inspect_reshoot_source(source));
  project.source_identity.clear();
  project.warm_available = false;
  project.source_image_count = images.size();
  return project;
}

// As large as the project's pictures where the shape is theirs; frames are never enlarged.
PictureSize prepared_size(const PictureSize& video, const PictureSize& project) {
  const double shape = double(video.width) / video.height,
               wanted = double(project.width) / project.height;
  if (video.width >= project.width && video.height >= project.height &&
      std::abs(shape - wanted) <= 0.001 * wanted)
    return project;
  const double scale = std::min(
      1.0, double(std::max(project.width, project.height)) / std::max(video.width, video.height));
  const auto scaled = [&](uint32_t length) {
    return std::max(1u, static_cast<uint32_t>(std::lround(length * scale)));
  };
  return {scaled(video.width), scaled(video.height)};
}

}  // namespace

Result<BaseProjectInspection> check_reshoot_eligibility(const Uuid& project_id,
                                                        const CancelToken& cancel) {
  return inspect_single_camera(TRY(validate_base_project(project_id, cancel)));
}

Result<ReshootInputProbe> check_reshoot_resolution(const engines::EnginePaths& engines,
                                                   ReshootProbeRequest request,
                                                   process::RunContext& run) {
  const auto source = TRY(validate_base_project(request.base_project_id, run.cancel));
  const BaseProjectInspection project = TRY(inspect_single_camera(source));
  TRY(reject_reused_source_material(source, request.capture(), run.cancel));
  request.quality = project.quality;
  ReshootInputProbe probe = TRY(analyze_reshoot_materials(engines, request, run));
  const PictureSize size{static_cast<uint32_t>(project.width),
                         static_cast<uint32_t>(project.height)};
  if (probe.video) {
    const auto [width, height] = prepared_size(media::display_size(*probe.video), size);
    probe.prepared_width = width;
    probe.prepared_height = height;
  }
  if (!probe.compatible) return probe;  // a panorama
  probe.compatible = probe.prepared_width == size.width && probe.prepared_height == size.height;
  if (!probe.compatible)
    probe.incompatibility_reason =
        fmt::format("补拍画面必须与原项目保持相同分辨率：需要 {}×{}，当前为 {}×{}", size.width,
                    size.height, probe.prepared_width, probe.prepared_height);
  return probe;
}

}  // namespace torvane::pipeline
