#include "pipeline/generation.h"

#include "pipeline/bridge/joint_bridge.h"
#include "pipeline/recovery/needed_captures.h"
#include "pipeline/run/checkpoint.h"
#include "pipeline/stages/stages.h"

namespace torvane::pipeline {
namespace {

struct Stage {
  PipelineStage stage;
  Result<> (*work)(Run&);
  // Set once the stage is done. Stages without it find out by themselves what is left to do.
  bool PipelineStateFile::*finished = nullptr;
};

using State = PipelineStateFile;
constexpr Stage kRoad[] = {
    {PipelineStage::kExtractingFrames, record_captures},
    {PipelineStage::kExtractingFrames, take_base_project},
    {PipelineStage::kExtractingFrames, take_imported_reconstruction},
    {PipelineStage::kExtractingFrames, prepare_captures},
    {PipelineStage::kExtractingFeatures, find_focal_lengths},
    {PipelineStage::kExtractingFeatures, extract_features, &State::features_complete},
    {PipelineStage::kMatching, match_pictures, &State::matching_complete},
    {PipelineStage::kReconstructing, reconstruct, &State::reconstruction_complete},
    {PipelineStage::kValidatingReconstruction, publish_joint_bridge},
    {PipelineStage::kValidatingReconstruction, accept_reconstruction},
    {PipelineStage::kReconstructing, apply_gps},
    {PipelineStage::kTrainingSplats, prepare_training_dataset},
    {PipelineStage::kTrainingSplats, train},
};

}  // namespace

Result<> run_generation(Run& run) {
  for (const Stage& stage : kRoad) {
    TRY(run.cancel().check());
    if (stage.finished && run.state.*stage.finished) continue;
    run.state.stage = stage.stage;
    TRY(stage.work(run));
    if (stage.finished) run.state.*stage.finished = true;
    TRY(save_checkpoint(run));
  }
  // The time that the model took is counted from here: without sleep, or a clock that was set.
  run.project.started_at = now() - std::chrono::milliseconds(milliseconds_since(run.start));
  // Saves by itself: what comes after it could only make a finished run fail.
  return publish(run);
}

}  // namespace torvane::pipeline
