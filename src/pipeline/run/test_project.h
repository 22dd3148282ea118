// For tests: projects in a folder that goes with the test, and a configuration with which a
// generation takes seconds.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/text.h"
#include "engines/engine_paths.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/state/project_creation.h"
#include "platform/files.h"
#include "platform/temporary_folder.h"
#include "presets/current_config.h"

namespace torvane::presets {
extern const std::string_view kEmbeddedPipelineConfig;
}

namespace torvane::pipeline {

// The tier `fast` with few steps, frames and features.
inline presets::PipelineConfig quick_config() {
  std::string text(presets::kEmbeddedPipelineConfig);
  for (const auto& [from, to] : std::initializer_list<std::pair<const char*, const char*>>{
           {"\"totalSteps\": 7000", "\"totalSteps\": 60"},
           {"\"growthStopIter\": 3500", "\"growthStopIter\": 30"},
           {"\"brushRefineEvery\": 200", "\"brushRefineEvery\": 20"},
           {"\"sfmMaxFeatures\": 4096", "\"sfmMaxFeatures\": 1024"},
           {"\"minimumFrames\": 60", "\"minimumFrames\": 12"}})
    for (size_t at = 0; (at = text.find(from, at)) != std::string::npos;)
      text.replace(at, std::string_view(from).size(), to);
  auto config = presets::parse_pipeline_config(text);
  if (!config) throw std::runtime_error(config.error().text());
  return *config;
}

class TestProjects {
 public:
  TestProjects() { setenv("XDG_DATA_HOME", (temporary_.path() / "data").c_str(), 1); }

  // A new project of the tier `fast` for these files and folders.
  project::ProjectPaths make(const std::vector<Path>& paths) const {
    auto captures = classify_input_paths(paths);
    if (!captures) throw std::runtime_error(captures.error().text());
    for (CaptureInput& capture : *captures)
      capture.identity = *compute_input_identity(capture.source);
    PipelineStateFile state;
    state.ordinary_image_preparation_version = 1;
    state.planner_enabled = true;
    state.generation_policy = presets::GenerationPolicy();
    state.camera_grouping_policy_version = 2;
    state.inputs = InputCheckpoint{.camera_grouping_policy_version = 2,
                                   .ordinary_image_preparation_version = 1,
                                   .request = {CaptureInputs{.items = *std::move(captures)}}};
    const auto project = create_project_folder(
        {.name = "test", .folder_name = "test", .projects_root = temporary_.path() / "projects"},
        std::move(state));
    if (!project) throw std::runtime_error(project.error().text());
    return project->paths;
  }

  const engines::EnginePaths engines = engines::resolve_engine_dir();

 private:
  const platform::TemporaryFolder temporary_;
  const RunScopeGuard scope_ = presets::enter_config_scope(quick_config());
};

}  // namespace torvane::pipeline
