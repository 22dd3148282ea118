// One run of one project: what all its stages are given, and what they change.
#pragma once

#include "engines/engine_step.h"
#include "engines/graphics_cards/gpu_selection.h"
#include "pipeline/artifacts/manifest_capture.h"
#include "pipeline/run/pipeline_result.h"
#include "pipeline/state/work_paths.h"
#include "platform/file_digest.h"
#include "process/run_context.h"
#include "project/project_metadata.h"

namespace torvane::pipeline {

// Stages change the state and the project's record in memory; save_checkpoint() keeps the state
// after each of them. A stage saves it by itself only where a run that is stopped in the middle
// must find out how far it was.
struct Run {
  process::RunContext& context;
  engines::EnginePaths engines;
  project::ProjectPaths paths;
  project::ProjectMetadata project;
  PipelineStateFile state;                    // with inputs, once earlier/ has been through it
  Path candidate = {};                        // the trained model, once it is proved to be whole
  std::optional<PipelineResult> result = {};  // once the model is published
  // For the time that the model takes.
  std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
  std::string attempt_id = {};          // of this run, in what it records of its files
  bool configuration_inferred = false;  // RunRequest tells of these
  bool can_be_continued = true;
  platform::FileDigests digests = {};  // of captures and of their pictures in the project
  ManifestCapture manifests = {};
  std::string_view colmap_log = "colmap.log";
  std::optional<Path> begun_model = {};  // that the mapper is to go on with
  // Where a project of an earlier version has what its training goes on with.
  std::optional<Path> saved_model = {}, saved_dataset = {};

  InputCheckpoint& inputs() { return *state.inputs; }
  const InputCheckpoint& inputs() const { return *state.inputs; }

  const CancelToken& cancel() const { return context.cancel; }
  void report(PipelineStage stage, std::string message, std::optional<float> fraction = {}) const {
    context.report({.stage = stage, .fraction = fraction, .message = std::move(message)});
  }
  // For an engine whose words go to this file in the project's logs.
  engines::EngineStep engine_step(std::string_view log_name) const {
    return {.engines = engines, .log = paths.logs_dir / log_name};
  }
  // For one run of COLMAP, which the user can watch.
  engines::EngineStep colmap_step() const {
    engines::EngineStep step = engine_step(colmap_log);
    step.observer = context.show_engine(PipelineEngine::kColmap);
    return step;
  }
  // The card that COLMAP may use.
  std::optional<uint32_t> colmap_gpu() const {
    const auto& hardware = state.resolved_hardware;
    const bool usable = hardware && hardware->colmap_backend == process::ColmapBackend::kGpu;
    return usable ? hardware->colmap_gpu_index : std::nullopt;
  }

  // What is known of the capture with this place in the request.
  Path capture_folder(size_t index) const {
    return paths.work_dir / "inputs" / fmt::format("{:04}", index);
  }
  Path database() const { return database_path(paths); }
  Path authoritative_model() const {
    return saved_model.value_or(pipeline::authoritative_model(paths));
  }
  Path dataset() const { return saved_dataset.value_or(dataset_folder(paths)); }
};

}  // namespace torvane::pipeline
