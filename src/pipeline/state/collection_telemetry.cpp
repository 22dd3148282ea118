#include "pipeline/state/collection_telemetry.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(PlannerInitialReconstructionMetrics,
            required("inputImages", &PlannerInitialReconstructionMetrics::input_images),
            required("registeredImages", &PlannerInitialReconstructionMetrics::registered_images),
            required("points3d", &PlannerInitialReconstructionMetrics::points3d),
            required("backend", &PlannerInitialReconstructionMetrics::backend),
            required("allowTwoViewTracks",
                     &PlannerInitialReconstructionMetrics::allow_two_view_tracks));

JSON_RECORD(PlannerBridgeMetrics, required("status", &PlannerBridgeMetrics::status),
            required("triggerRatio", &PlannerBridgeMetrics::trigger_ratio),
            required("availableBudget", &PlannerBridgeMetrics::available_budget),
            required("requestedFrames", &PlannerBridgeMetrics::requested_frames),
            required("addedFrames", &PlannerBridgeMetrics::added_frames),
            required("internalBridgeCount", &PlannerBridgeMetrics::internal_bridge_count),
            required("edgeExtensionCount", &PlannerBridgeMetrics::edge_extension_count),
            nullable("durationMs", &PlannerBridgeMetrics::duration_ms),
            required("initialInputImages", &PlannerBridgeMetrics::initial_input_images),
            required("initialRegisteredImages", &PlannerBridgeMetrics::initial_registered_images),
            required("initialPoints3d", &PlannerBridgeMetrics::initial_points3d),
            required("finalInputImages", &PlannerBridgeMetrics::final_input_images),
            required("finalRegisteredImages", &PlannerBridgeMetrics::final_registered_images),
            required("finalPoints3d", &PlannerBridgeMetrics::final_points3d),
            required("adopted", &PlannerBridgeMetrics::adopted));

JSON_RECORD(CollectionTelemetry, optional("gpuVendor", &CollectionTelemetry::gpu_vendor),
            optional("sourceId", &CollectionTelemetry::source_id),
            optional("sourceIdentity", &CollectionTelemetry::source_identity),
            optional("framePlan", &CollectionTelemetry::frame_plan),
            optional("initialReconstruction", &CollectionTelemetry::initial_reconstruction),
            optional("bridge", &CollectionTelemetry::bridge));

}  // namespace torvane::pipeline
