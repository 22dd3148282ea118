#include "pipeline/reshoot/base_project/inspection.h"

#include "json/record.h"
#include "project/project_model.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::pipeline {

JSON_RECORD(BaseProjectInspection,
            required("sourceIdentity", &BaseProjectInspection::source_identity),
            required("projection", &BaseProjectInspection::projection),
            required("warmAvailable", &BaseProjectInspection::warm_available),
            required("projectId", &BaseProjectInspection::project_id),
            required("projectName", &BaseProjectInspection::project_name),
            required("quality", &BaseProjectInspection::quality),
            required("plannerEnabled", &BaseProjectInspection::planner_enabled),
            required("cameraId", &BaseProjectInspection::camera_id),
            required("cameraModel", &BaseProjectInspection::camera_model),
            required("width", &BaseProjectInspection::width),
            required("height", &BaseProjectInspection::height),
            required("sourceImageCount", &BaseProjectInspection::source_image_count),
            required("eligible", &BaseProjectInspection::eligible),
            nullable("reason", &BaseProjectInspection::reason),
            required("imported", &BaseProjectInspection::imported),
            optional("reasonFacts", &BaseProjectInspection::reason_facts));

Result<BaseProjectInspection> inspect_base_project(const Uuid& project_id,
                                                   const CancelToken& cancel) {
  return inspect_reshoot_source(TRY(validate_base_project(project_id, cancel)));
}

Result<BaseProjectInspection> inspect_reshoot_source(const ValidatedBaseProject& source) {
  using reconstruction::ColmapCameraRecord;
  const auto cameras = TRY(reconstruction::read_colmap_cameras(source.sparse_model));
  const bool panoramas = std::ranges::all_of(cameras, &ColmapCameraRecord::is_equirectangular);
  const Path model = project::project_final_ply_path(source.paths.root, source.metadata);
  const ColmapCameraRecord& camera = cameras.front();
  // Nobody knows whether an imported model stands where its reconstruction does.
  const bool imported = source.metadata.imported.has_value();
  std::string identity = TRY(compute_base_project_identity(source));
  return BaseProjectInspection{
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
