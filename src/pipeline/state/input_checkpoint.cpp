#include "pipeline/state/input_checkpoint.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(InputCheckpoint, required("version", &InputCheckpoint::version),
            optional("cameraGroupingPolicyVersion",
                     &InputCheckpoint::camera_grouping_policy_version),
            optional("ordinaryImagePreparationVersion",
                     &InputCheckpoint::ordinary_image_preparation_version),
            required("request", &InputCheckpoint::request),
            optional("executionPlan", &InputCheckpoint::execution_plan),
            defaulted("sources", &InputCheckpoint::sources),
            sparse("recoverySources", &InputCheckpoint::recovery_sources),
            defaulted("prepared", &InputCheckpoint::prepared),
            defaulted("bridgeUsed", &InputCheckpoint::bridge_used),
            optional("telemetry", &InputCheckpoint::telemetry),
            defaulted("expandedMatching", &InputCheckpoint::expanded_matching),
            defaulted("importedReconstruction", &InputCheckpoint::imported_reconstruction),
            defaulted("reshootEligible", &InputCheckpoint::reshoot_eligible),
            defaulted("unused", &InputCheckpoint::unused),
            sparse("sourceAdoption", &InputCheckpoint::source_adoption),
            optional("gpsAssistance", &InputCheckpoint::gps_assistance),
            nullable("referenceImage", &InputCheckpoint::reference_image),
            nullable("initShDegree", &InputCheckpoint::init_sh_degree),
            optional("temporaryPngFocalRecords", &InputCheckpoint::temporary_png_focal_records),
            optional("temporaryPngFocalPendingRecords",
                     &InputCheckpoint::temporary_png_focal_pending_records),
            sparse("captures", &InputCheckpoint::captures));

}  // namespace torvane::pipeline
