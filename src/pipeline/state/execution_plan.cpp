#include "pipeline/state/execution_plan.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(SnapshotModel, required("relativePath", &SnapshotModel::relative_path),
            required("sha256", &SnapshotModel::sha256),
            required("coordinateFrameId", &SnapshotModel::coordinate_frame_id),
            defaulted("hasErp", &SnapshotModel::has_erp),
            defaulted("fixedImages", &SnapshotModel::fixed_images),
            defaulted("fixedCameras", &SnapshotModel::fixed_cameras));

JSON_RECORD(FullReconstruction);

JSON_RECORD(IncrementalReconstruction,
            required("seed_model", &IncrementalReconstruction::seed_model));

JSON_RECORD(ImportedReconstruction, required("model", &ImportedReconstruction::model));

JSON_TAGGED(ReconstructionPlan, "kind", "full", "incremental", "imported");

JSON_RECORD(SparsePointsSeed);

JSON_RECORD(GaussianSnapshotSeed, required("relative_path", &GaussianSnapshotSeed::relative_path),
            required("sha256", &GaussianSnapshotSeed::sha256),
            required("coordinate_frame_id", &GaussianSnapshotSeed::coordinate_frame_id));

JSON_TAGGED(TrainingSeed, "kind", "sparsePoints", "gaussianSnapshot");

JSON_RECORD(BridgePolicy, required("enabled", &BridgePolicy::enabled),
            required("newVideoSourcesOnly", &BridgePolicy::new_video_sources_only),
            required("maxJointRounds", &BridgePolicy::max_joint_rounds));

JSON_RECORD(SuccessPolicy, required("requireAnyNewSource", &SuccessPolicy::require_any_new_source),
            required("allowPartialNewSources", &SuccessPolicy::allow_partial_new_sources));

JSON_RECORD(FallbackPolicy,
            required("allowAlgorithmFallback", &FallbackPolicy::allow_algorithm_fallback),
            required("reconstructionFallbacksUsed", &FallbackPolicy::reconstruction_fallbacks_used),
            required("trainingFallbacksUsed", &FallbackPolicy::training_fallbacks_used));

JSON_RECORD(ExecutionPlan, required("version", &ExecutionPlan::version),
            defaulted("sourceHasErp", &ExecutionPlan::source_has_erp),
            optional("sourceModel", &ExecutionPlan::source_model),
            required("reconstruction", &ExecutionPlan::reconstruction),
            required("trainingSeed", &ExecutionPlan::training_seed),
            required("matching", &ExecutionPlan::matching),
            required("bridge", &ExecutionPlan::bridge),
            required("success", &ExecutionPlan::success),
            required("fallback", &ExecutionPlan::fallback));

}  // namespace torvane::pipeline
