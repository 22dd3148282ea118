#include "pipeline/state/discarded_work.h"

namespace torvane::pipeline {
namespace {

void queue_for_archive(PipelineStateFile& state, const char* folder) {
  if (std::ranges::count(state.retry_cache_pending, folder) == 0)
    state.retry_cache_pending.emplace_back(folder);
}

}  // namespace

void forget_stages(PipelineStateFile& state) {
  state.features_complete = state.matching_complete = false;
  state.reconstruction_complete = state.brush_complete = false;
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
  state.brush_complete = false;
  if (state.inputs) state.inputs->reference_image.reset();
  queue_for_archive(state, "brush");
}

}  // namespace torvane::pipeline
