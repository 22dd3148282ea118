#include "pipeline/state/bridge_backfill.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(BridgeBackfillSelection,
            required("gapStartFrameIndex", &BridgeBackfillSelection::gap_start_frame_index),
            required("gapEndFrameIndex", &BridgeBackfillSelection::gap_end_frame_index),
            required("selectedFrameIndex", &BridgeBackfillSelection::selected_frame_index),
            required("edgeExtension", &BridgeBackfillSelection::edge_extension));

JSON_RECORD(BridgeBackfillPlan,
            required("initialRegisteredImages", &BridgeBackfillPlan::initial_registered_images),
            required("initialInputImages", &BridgeBackfillPlan::initial_input_images),
            required("initialRegistrationRatio", &BridgeBackfillPlan::initial_registration_ratio),
            required("availableBudget", &BridgeBackfillPlan::available_budget),
            required("selectedFrameIndices", &BridgeBackfillPlan::selected_frame_indices),
            required("internalGapCount", &BridgeBackfillPlan::internal_gap_count),
            required("internalBridgeCount", &BridgeBackfillPlan::internal_bridge_count),
            required("edgeExtensionCount", &BridgeBackfillPlan::edge_extension_count),
            defaulted("selectionTrace", &BridgeBackfillPlan::selection_trace));

JSON_RECORD(BridgeBackfillCheckpoint, defaulted("status", &BridgeBackfillCheckpoint::status),
            nullable("plan", &BridgeBackfillCheckpoint::plan),
            nullable("initialModel", &BridgeBackfillCheckpoint::initial_model),
            nullable("selectedModel", &BridgeBackfillCheckpoint::selected_model),
            nullable("finalRegisteredImages", &BridgeBackfillCheckpoint::final_registered_images),
            nullable("finalPoints3d", &BridgeBackfillCheckpoint::final_points3d),
            nullable("durationMs", &BridgeBackfillCheckpoint::duration_ms),
            sparse("missingVideos", &BridgeBackfillCheckpoint::missing_videos));

}  // namespace torvane::pipeline
