#include "pipeline/state/discarded_work.h"

namespace torvane::pipeline {

void queue_for_archive(PipelineStateFile& state, const std::string& folder) {
  if (std::ranges::count(state.retry_cache_pending, folder) == 0)
    state.retry_cache_pending.push_back(folder);
}

void forget_trained_model(PipelineStateFile& state) {
  state.brush_complete = false;
  state.validated_output.reset();
}

void forget_stages(PipelineStateFile& state) {
  state.features_complete = state.matching_complete = false;
  state.reconstruction_complete = state.brush_complete = false;
}

void restart_from_features(PipelineStateFile& state) {
  state.stage = PipelineStage::kExtractingFeatures;
  forget_stages(state);
  state.validated_output.reset();
  state.bridge_backfill = {};
  std::erase_if(state.artifact_manifests.entries,
                [](const auto& entry) { return entry.first != "prepared"; });
  if (gps_checkpoint_usable(state.gps)) state.gps.reset();  // it has placed a model of then
  if (!state.inputs) return;
  state.inputs->unused.clear();
  state.inputs->source_adoption.clear();
  state.inputs->reference_image.reset();
}

void discard_preparation(PipelineStateFile& state) {
  state.frames.reset();
  state.actual_transparency.reset();
  forget_stages(state);
  InputCheckpoint& inputs = *state.inputs;
  inputs.prepared = false;
  if (inputs.recovery_sources.empty()) inputs.recovery_sources = inputs.sources;
  inputs.sources.clear();
  inputs.unused.clear();
  inputs.source_adoption.clear();
  inputs.reference_image.reset();
}

void discard_database_work(PipelineStateFile& state) {
  restart_from_features(state);
  if (state.gps && state.gps->status == "fallback") state.gps->database_recovery_visual_only = true;
  if (state.reshoot) {
    state.reshoot->supplemental_features_complete = false;
    state.reshoot->incremental_matching_complete = false;
    state.reshoot->incremental_reconstruction_complete = false;
  }
  if (!state.database_recovery_pending)
    state.database_recovery_pending = "database_cache_untrusted";
  for (const char* folder :
       {"brush", "colmap", "joint-bridge", "panorama-training", "undistorted-training",
        "ordinary-training-model", "sphere-training-model", "sphere-training-images"})
    queue_for_archive(state, folder);
}

void discard_training(PipelineStateFile& state) {
  forget_trained_model(state);
  state.inputs->reference_image.reset();
  queue_for_archive(state, "brush");
}

}  // namespace torvane::pipeline
