#include "pipeline/state/reshoot_state.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(ConnectionProof, required("version", &ConnectionProof::version),
            required("sourceIdentity", &ConnectionProof::source_identity),
            required("reconstructionIdentity", &ConnectionProof::reconstruction_identity),
            required("oldRegistered", &ConnectionProof::old_registered),
            required("newRegistered", &ConnectionProof::new_registered),
            optional("candidateSha256", &ConnectionProof::candidate_sha256));

JSON_RECORD(ReshootState, optional("connectionProof", &ReshootState::connection_proof),
            optional("recipe", &ReshootState::recipe),
            required("sourceSnapshotComplete", &ReshootState::source_snapshot_complete),
            required("supplementalFramesComplete", &ReshootState::supplemental_frames_complete),
            required("supplementalFeaturesComplete", &ReshootState::supplemental_features_complete),
            required("incrementalMatchingComplete", &ReshootState::incremental_matching_complete),
            required("incrementalReconstructionComplete",
                     &ReshootState::incremental_reconstruction_complete),
            defaulted("sourceImageCount", &ReshootState::source_image_count),
            defaulted("reshootFrameCount", &ReshootState::reshoot_frame_count),
            defaulted("maskCount", &ReshootState::mask_count),
            defaulted("hasAlpha", &ReshootState::has_alpha),
            optional("colmapInputVersion", &ReshootState::colmap_input_version),
            defaulted("registeredReshootCount", &ReshootState::registered_reshoot_count),
            optional("snapshotV3Identity", &ReshootState::snapshot_v3_identity),
            defaulted("snapshotV3Ready", &ReshootState::snapshot_v3_ready));

}  // namespace torvane::pipeline
