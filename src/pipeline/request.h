// From what a task asks for to a project that its run can work in.
#pragma once

#include "pipeline/inputs/generation_inputs.h"
#include "pipeline/reshoot/base_project/confirmation.h"
#include "pipeline/run/readiness.h"
#include "presets/generation_policy.h"
#include "project/creation_intent.h"
#include "project/project_metadata.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

struct GenerationRequest {
  GenerationInputs inputs;  // with absolute paths
  Quality quality = Quality::kFast;
  presets::GenerationPolicy policy;
  bool planner_enabled = true;
  std::optional<process::GpuSelection> gpu_selection;
  project::ProjectCreationIntent intent;
  engines::EnginePaths engines;
  std::optional<ReshootRequest> reshoot;  // the captures are added to a finished project
  // Hears of the project when it is complete; its failure ends the run.
  std::function<Result<>(const project::ProjectMetadata&)> project_bound;
};

// Makes the project with its documents, or takes up the one that an interrupted run has begun. No
// project is made on a machine that can't generate.
Result<project::ProjectPaths> prepare_generation_request(GenerationRequest request,
                                                         process::RunContext& run);

// Prepares a project that has run before: the machine may have changed meanwhile, or the user
// has chosen another card; without one it is the same as before. Where the wanted one is gone, the
// usual one takes its place.
Result<> prepare_next_run(const project::ProjectPaths& paths, const engines::EnginePaths& engines,
                          const std::optional<process::GpuSelection>& wanted,
                          const process::RunContext& run);

}  // namespace torvane::pipeline
