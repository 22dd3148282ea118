#include "project/project_metadata.h"

namespace torvane::project {

JSON_RECORD(ProjectOutput, required("finalPly", &ProjectOutput::final_ply),
            required("fileSize", &ProjectOutput::file_size),
            required("splatCount", &ProjectOutput::splat_count),
            required("inputImages", &ProjectOutput::input_images),
            required("registeredImages", &ProjectOutput::registered_images),
            required("registeredRatio", &ProjectOutput::registered_ratio).or_null(),
            required("points3d", &ProjectOutput::points3d));

JSON_RECORD(ExternalFileFingerprint, required("sha256", &ExternalFileFingerprint::sha256),
            required("fileSize", &ExternalFileFingerprint::file_size),
            nullable("modifiedMs", &ExternalFileFingerprint::modified_ms));

JSON_RECORD(ImportedColmapProvenance, required("rootPath", &ImportedColmapProvenance::root_path),
            required("sparseModelPath", &ImportedColmapProvenance::sparse_model_path),
            nullable("databasePath", &ImportedColmapProvenance::database_path),
            nullable("imagesPath", &ImportedColmapProvenance::images_path),
            required("registeredImages", &ImportedColmapProvenance::registered_images),
            required("points3d", &ImportedColmapProvenance::points3d),
            required("cameraCount", &ImportedColmapProvenance::camera_count),
            required("reshootEligible", &ImportedColmapProvenance::reshoot_eligible),
            nullable("reshootReason", &ImportedColmapProvenance::reshoot_reason));

JSON_RECORD(ImportedProjectProvenance,
            required("sourceModelPath", &ImportedProjectProvenance::source_model_path),
            required("sourceFormat", &ImportedProjectProvenance::source_format),
            required("sourceFingerprint", &ImportedProjectProvenance::source_fingerprint),
            nullable("canonicalModelPath", &ImportedProjectProvenance::canonical_model_path),
            nullable("colmap", &ImportedProjectProvenance::colmap));

JSON_RECORD(ReshootProvenance, required("sourceProjectId", &ReshootProvenance::base_project_id),
            required("sourceProjectPath", &ReshootProvenance::base_project_path),
            required("sourceFinalPly", &ReshootProvenance::source_final_ply),
            required("reshootSourcePath", &ReshootProvenance::reshoot_source_path),
            required("cameraId", &ReshootProvenance::camera_id),
            required("cameraModel", &ReshootProvenance::camera_model),
            required("width", &ReshootProvenance::width),
            required("height", &ReshootProvenance::height),
            required("hasAlpha", &ReshootProvenance::has_alpha),
            required("maskCount", &ReshootProvenance::mask_count),
            required("sourceImageCount", &ReshootProvenance::source_image_count),
            required("reshootFrameCount", &ReshootProvenance::reshoot_frame_count),
            required("registeredReshootCount", &ReshootProvenance::registered_reshoot_count));

JSON_RECORD(ProjectMetadata, required("schemaVersion", &ProjectMetadata::schema_version),
            defaulted("appId", &ProjectMetadata::app_id), required("id", &ProjectMetadata::id),
            optional("workspaceTaskId", &ProjectMetadata::workspace_task_id),
            required("name", &ProjectMetadata::name),
            required("createdAt", &ProjectMetadata::created_at),
            nullable("startedAt", &ProjectMetadata::started_at),
            nullable("completedAt", &ProjectMetadata::completed_at),
            nullable("durationMs", &ProjectMetadata::duration_ms),
            required("status", &ProjectMetadata::status),
            nullable("sourcePath", &ProjectMetadata::source_path),
            defaulted("inputType", &ProjectMetadata::input_type),
            required("quality", &ProjectMetadata::quality),
            required("projectPath", &ProjectMetadata::project_path),
            nullable("outputPath", &ProjectMetadata::output_path),
            nullable("output", &ProjectMetadata::output),
            nullable("failureMessage", &ProjectMetadata::failure_message),
            defaulted("model", &ProjectMetadata::model),
            defaulted("transform", &ProjectMetadata::transform).or_null(),
            defaulted("editing", &ProjectMetadata::editing).or_null(),
            nullable("reshoot", &ProjectMetadata::reshoot),
            optional("imported", &ProjectMetadata::imported),
            optional("failureFacts", &ProjectMetadata::failure_facts));

}  // namespace torvane::project
