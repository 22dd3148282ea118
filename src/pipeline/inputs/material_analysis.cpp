#include "pipeline/inputs/material_analysis.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(InputAnalysis, required("inputType", &InputAnalysis::input_type),
            nullable("video", &InputAnalysis::video),
            nullable("imageSequence", &InputAnalysis::image_sequence),
            nullable("projectionDetection", &InputAnalysis::projection_detection));

JSON_RECORD(MaterialAnalysis, required("id", &MaterialAnalysis::id),
            required("identity", &MaterialAnalysis::identity),
            nullable("legacyIdentity", &MaterialAnalysis::legacy_identity),
            nullable("video", &MaterialAnalysis::video),
            nullable("imageSequence", &MaterialAnalysis::image_sequence),
            required("dimensions", &MaterialAnalysis::dimensions),
            required("projectionDetection", &MaterialAnalysis::projection_detection),
            nullable("plan", &MaterialAnalysis::plan),
            optional("frameSamplingRange", &MaterialAnalysis::frame_sampling_range));

JSON_RECORD(ReshootSourceSummary, required("identity", &ReshootSourceSummary::identity),
            required("imageCount", &ReshootSourceSummary::image_count),
            required("points", &ReshootSourceSummary::points),
            required("cameraCount", &ReshootSourceSummary::camera_count),
            required("hasErp", &ReshootSourceSummary::has_erp),
            required("reshootEligible", &ReshootSourceSummary::reshoot_eligible));

}  // namespace torvane::pipeline
