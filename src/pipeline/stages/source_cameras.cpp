#include "pipeline/stages/source_cameras.h"

#include "pipeline/reshoot/snapshot/source_base.h"

namespace torvane::pipeline {
namespace {

// Of the finished project that the run adds to: without one the answer means nothing.
bool is_said_to_share_the_camera(const InputCheckpoint& inputs, const PreparedCapture& source) {
  if (!find_base_project(inputs.sources)) return false;
  const CaptureInput* capture = find_capture(inputs.request, source.id);
  return capture && capture->camera_relation == CameraRelation::kSame;
}

}  // namespace

Result<SourceCameras> find_source_cameras(const InputCheckpoint& inputs,
                                          const PreparedCapture& source,
                                          const project::ProjectPaths& paths,
                                          const CancelToken& cancel) {
  if (source.id == kBaseProjectId) return SourceCameras();
  const Path& pictures = paths.colmap_frames_dir;
  const bool is_panorama = source.projection == VideoProjection::kEquirectangular;
  const bool is_turned = source.video && source.video->rotation % 360 != 0;
  const bool is_shared = is_said_to_share_the_camera(inputs, source);
  if (!is_panorama && !is_turned && is_shared) {
    const auto camera = TRY(reconstruction::find_reusable_camera(
        base_model(paths), base_database(paths), pictures, source.names, cancel));
    if (camera) return SourceCameras{.groups = {source.names}, .reused_camera = camera};
  }
  if (is_panorama || source.video)
    return SourceCameras{.groups = {source.names}, .unlike = is_shared};
  auto groups = TRY(reconstruction::group_photos_by_camera(
      pictures, source.names, inputs.camera_grouping_policy_version, cancel));
  return SourceCameras{.groups = std::move(groups), .unlike = is_shared};
}

}  // namespace torvane::pipeline
