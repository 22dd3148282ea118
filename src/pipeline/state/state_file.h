// A project's state.json: how far its generation is, and all that a later run needs to know to use
// finished work again. It is written whole, as pretty text, after every stage.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engines/brush/execution.h"
#include "media/photos/focal_records.h"
#include "pipeline/state/artifact_manifest.h"
#include "pipeline/state/bridge_backfill.h"
#include "pipeline/state/input_checkpoint.h"
#include "pipeline/state/reshoot_state.h"
#include "presets/generation_policy.h"
#include "presets/resolution_plan.h"
#include "project/creation_intent.h"
#include "project/project_metadata.h"

namespace torvane::pipeline {

struct PipelineStateFile {
  std::optional<process::GpuSelection> gpu_selection;
  std::optional<process::ResolvedHardwarePlan> resolved_hardware;
  // The rules under which the stored data was made. Absent: before there were versions.
  std::optional<uint32_t> ordinary_image_preparation_version;
  std::optional<uint32_t> camera_grouping_policy_version;
  std::optional<uint32_t> ba_policy_version;
  std::optional<project::ProjectCreationState> creation;
  std::optional<project::ProjectOutput> validated_output;
  ArtifactManifestSet artifact_manifests;
  std::optional<InputCheckpoint> inputs;
  std::optional<presets::GenerationPolicy> generation_policy;
  std::vector<std::string> retry_cache_pending;
  std::optional<std::string> database_recovery_pending;
  std::optional<bool> actual_transparency;
  std::optional<GpsCheckpoint> gps;
  ImageMatchingStrategy image_matching_strategy = ImageMatchingStrategy::kExhaustive;
  std::optional<media::FocalCheckpoint> temporary_png_focal;
  VideoProjection video_projection = VideoProjection::kPerspective;
  std::optional<media::FrameSizePlan> panorama;
  std::optional<json::Value> configuration;  // as it was in force, kept as it stands
  PipelineStage stage = PipelineStage::kCreated;
  Quality preset = Quality::kFast;
  std::optional<engines::VideoInfo> video;
  ProjectInputType input_type = ProjectInputType::kVideo;
  std::optional<media::ImageSequenceInfo> image_sequence;
  std::optional<media::FrameState> frames;
  bool planner_enabled = false;
  std::optional<uint32_t> resolution_policy_version;
  std::optional<presets::PlannerResolutionPlan> resolution_plan;
  BridgeBackfillCheckpoint bridge_backfill;
  engines::BrushTrainingCheckpoint brush_training;
  bool features_complete = false;
  bool matching_complete = false;
  bool reconstruction_complete = false;
  bool brush_complete = false;
  std::optional<ReshootState> reshoot;

  static const json::Type& json();
};

// How captures are added to a finished project; null for a run that adds none.
template <class State>
auto* reshoot_recipe(State& state) {
  return state.reshoot && state.reshoot->recipe ? &*state.reshoot->recipe : nullptr;
}

// Fails for a project that a later version has begun, which may mean something else by the same
// words. To be asked before anything in it is changed.
Result<> check_versions(const PipelineStateFile& state);

// What a project says whose saved history doesn't tell what it was made from.
std::unexpected<Error> incomplete_history_error();

}  // namespace torvane::pipeline
