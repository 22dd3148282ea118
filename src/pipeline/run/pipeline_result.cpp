#include "pipeline/run/pipeline_result.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(PipelineResult, required("projectId", &PipelineResult::project_id),
            required("projectPath", &PipelineResult::project_path),
            required("finalPly", &PipelineResult::final_ply),
            required("fileSize", &PipelineResult::file_size),
            required("splatCount", &PipelineResult::splat_count),
            required("inputImages", &PipelineResult::input_images),
            required("registeredImages", &PipelineResult::registered_images),
            required("registeredRatio", &PipelineResult::registered_ratio).or_null(),
            required("points3d", &PipelineResult::points3d),
            required("durationMs", &PipelineResult::duration_ms),
            required("completedAt", &PipelineResult::completed_at),
            nullable("warning", &PipelineResult::warning),
            required("logsDirectory", &PipelineResult::logs_directory));

}  // namespace torvane::pipeline
