#include "pipeline/reshoot/snapshot/snapshot_record.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(SnapshotAsset, required("role", &SnapshotAsset::role),
            required("relativePath", &SnapshotAsset::relative_path),
            required("sha256", &SnapshotAsset::sha256),
            required("fileSize", &SnapshotAsset::file_size));

JSON_RECORD(SnapshotCamera, required("id", &SnapshotCamera::id),
            required("modelId", &SnapshotCamera::model_id),
            required("model", &SnapshotCamera::model), required("width", &SnapshotCamera::width),
            required("height", &SnapshotCamera::height),
            required("params", &SnapshotCamera::params));

JSON_RECORD(SnapshotRegisteredImage, required("id", &SnapshotRegisteredImage::id),
            required("cameraId", &SnapshotRegisteredImage::camera_id),
            required("name", &SnapshotRegisteredImage::name));

JSON_RECORD(SnapshotPly, required("relativePath", &SnapshotPly::relative_path),
            required("sha256", &SnapshotPly::sha256), required("fileSize", &SnapshotPly::file_size),
            required("splatCount", &SnapshotPly::splat_count),
            nullable("shDegree", &SnapshotPly::sh_degree));

JSON_RECORD(ReshootSnapshotV3, required("version", &ReshootSnapshotV3::version),
            required("snapshotId", &ReshootSnapshotV3::snapshot_id),
            nullable("sourceProjectId", &ReshootSnapshotV3::base_project_id),
            required("createdAt", &ReshootSnapshotV3::created_at),
            required("contentIdentity", &ReshootSnapshotV3::content_identity),
            required("coordinateFrameId", &ReshootSnapshotV3::coordinate_frame_id),
            required("hasErp", &ReshootSnapshotV3::has_erp),
            required("cameras", &ReshootSnapshotV3::cameras),
            required("registeredImages", &ReshootSnapshotV3::registered_images),
            required("assets", &ReshootSnapshotV3::assets),
            nullable("sourcePly", &ReshootSnapshotV3::source_ply));

}  // namespace torvane::pipeline
