// For tests: captures that join a finished project, with the engines of this machine.
#pragma once

#include "pipeline/dispatch.h"
#include "pipeline/reshoot/base_project/base_project.h"
#include "pipeline/run/test_project.h"
#include "pipeline/state/run_documents.h"
#include "project/catalog.h"
#include "project/project_documents.h"

namespace torvane::pipeline {

// A new project in which these photos join a finished one.
inline project::ProjectPaths add_photos(const TestProjects& projects,
                                        const project::ProjectPaths& finished, const Path& photos) {
  EXPECT_TRUE(project::upsert_indexed_project(finished.id, finished.root));
  const auto source = validate_base_project(finished.id, {});
  if (!source) throw std::runtime_error(source.error().text());
  project::ProjectPaths paths = projects.make({photos});
  auto metadata = *project::read_verified_metadata(paths.root, paths.id);
  metadata.source_path = photos;
  metadata.input_type = ProjectInputType::kImages;
  metadata.reshoot = project::ReshootProvenance{.base_project_id = finished.id,
                                                .base_project_path = finished.root};
  EXPECT_TRUE(project::save_project_metadata(paths, metadata));
  PipelineStateFile state = *load_pipeline_state(paths);
  state.input_type = ProjectInputType::kImages;
  ReshootRecipe& recipe = state.reshoot.emplace().recipe.emplace();
  recipe.normal_parameters_version = 1;
  recipe.batch_id = "b1";
  recipe.options = {.condition = ModelCondition::kGood,
                    .source_identity = *compute_base_project_identity(*source)};
  EXPECT_TRUE(save_pipeline_state(paths, state));
  return paths;
}

class ReshootTest : public testing::Test {
 protected:
  void generate(const project::ProjectPaths& paths) {
    process::RunContext context;
    const auto result =
        dispatch_generation_run({.paths = paths, .engines = projects.engines}, context);
    ASSERT_TRUE(result) << result.error().text();
  }
  // What is in a folder: each file with its size and time.
  static std::map<Path, std::pair<uint64_t, Time>> all_files(const Path& folder) {
    std::map<Path, std::pair<uint64_t, Time>> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
      const auto status = platform::link_status(entry.path()).value();
      files[entry.path()] = {status.size, status.modified};
    }
    return files;
  }

  const TestProjects projects;
  const Path sample = projects.engines.root.parent_path() / "sample/small/reshoot";
};

}  // namespace torvane::pipeline
