#include "pipeline/reshoot/source/inspection.h"

#include "json/record.h"
#include "project/project_model.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::pipeline {

JSON_RECORD(ReshootSourceInspection,
            required("sourceIdentity", &ReshootSourceInspection::source_identity),
            required("projection", &ReshootSourceInspection::projection),
            required("warmAvailable", &ReshootSourceInspection::warm_available),
            required("projectId", &ReshootSourceInspection::project_id),
            required("projectName", &ReshootSourceInspection::project_name),
            required("quality", &ReshootSourceInspection::quality),
            required("plannerEnabled", &ReshootSourceInspection::planner_enabled),
            required("cameraId", &ReshootSourceInspection::camera_id),
            required("cameraModel", &ReshootSourceInspection::camera_model),
            required("width", &ReshootSourceInspection::width),
            required("height", &ReshootSourceInspection::height),
            required("sourceImageCount", &ReshootSourceInspection::source_image_count),
            required("eligible", &ReshootSourceInspection::eligible),
            nullable("reason", &ReshootSourceInspection::reason),
            required("imported", &ReshootSourceInspection::imported));

Result<ReshootSourceInspection> inspect_reshoot_source_project(const Uuid& project_id,
                                                               const CancelToken& cancel) {
  return inspect_reshoot_source(TRY(validate_reshoot_source_snapshot(project_id, cancel)));
}

Result<ReshootSourceInspection> inspect_reshoot_source(const ValidatedReshootSource& source) {
  using reconstruction::ColmapCameraRecord;
  const auto cameras = TRY(reconstruction::read_colmap_cameras(source.sparse_model));
  const bool panoramas = std::ranges::all_of(cameras, &ColmapCameraRecord::is_equirectangular);
  const Path model = project::project_final_ply_path(source.paths.root, source.metadata);
  const ColmapCameraRecord& camera = cameras.front();
  // Nobody knows whether an imported model stands where its reconstruction does.
  const bool imported = source.metadata.imported.has_value();
  std::string identity = TRY(compute_reshoot_source_identity(source));
  return ReshootSourceInspection{
      .source_identity = std::move(identity),
      .projection = panoramas ? VideoProjection::kEquirectangular : VideoProjection::kPerspective,
      .warm_available = !imported && reconstruction::check_brush_output_ply(model).has_value(),
      .project_id = source.paths.id,
      .project_name = source.metadata.name,
      .quality = source.metadata.quality,
      .planner_enabled = source.state.planner_enabled,
      .camera_id = camera.camera_id,
      .camera_model = std::string(camera.layout().name),
      .width = camera.width,
      .height = camera.height,
      .source_image_count = source.names.size(),
      .imported = imported};
}

}  // namespace torvane::pipeline
