// Later photos join a finished model, with the engines of this machine.
#include "pipeline/dispatch.h"
#include "pipeline/reshoot/frozen_frame.h"
#include "pipeline/reshoot/snapshot/source_base.h"
#include "pipeline/reshoot/source/source_project.h"
#include "pipeline/run/test_project.h"
#include "pipeline/state/run_documents.h"
#include "project/catalog.h"
#include "project/project_documents.h"

namespace torvane::pipeline {
namespace {

using project::ProjectPaths;

// What is in a folder: each file with its size and time.
std::map<Path, std::pair<uint64_t, Time>> all_files(const Path& folder) {
  std::map<Path, std::pair<uint64_t, Time>> files;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    const auto status = platform::link_status(entry.path()).value();
    files[entry.path()] = {status.size, status.modified};
  }
  return files;
}

class Reshoot : public testing::Test {
 protected:
  // A new project in which these captures join a finished one.
  ProjectPaths add_to(const ProjectPaths& finished, const std::vector<Path>& captures) {
    EXPECT_TRUE(project::upsert_indexed_project(finished.id, finished.root));
    const auto source = validate_reshoot_source_snapshot(finished.id, {});
    if (!source) throw std::runtime_error(source.error().text());
    ProjectPaths paths = projects.make(captures);
    auto metadata = *project::read_verified_metadata(paths.root, paths.id);
    metadata.reshoot = project::ReshootProvenance{.source_project_id = finished.id};
    EXPECT_TRUE(project::save_project_metadata(paths, metadata));
    PipelineStateFile state = *load_pipeline_state(paths);
    state.reshoot.emplace().recipe.emplace().options = {
        .condition = ModelCondition::kGood,
        .source_identity = *compute_reshoot_source_identity(*source)};
    EXPECT_TRUE(save_pipeline_state(paths, state));
    return paths;
  }

  void generate(const ProjectPaths& paths) {
    process::RunContext context;
    const auto result =
        dispatch_generation_run({.paths = paths, .engines = projects.engines}, context);
    ASSERT_TRUE(result) << result.error().text();
  }

  const TestProjects projects;
  const Path sample = projects.engines.root.parent_path() / "sample/small/reshoot";
};

TEST_F(Reshoot, LaterPhotosJoinAFinishedModel) {
  const ProjectPaths first = projects.make({sample / "first"});
  generate(first);
  const auto before = all_files(first.root);
  const ProjectPaths grown = add_to(first, {sample / "later"});
  generate(grown);
  EXPECT_EQ(all_files(first.root), before);

  const PipelineStateFile state = *load_pipeline_state(grown);
  EXPECT_EQ(state.inputs->source_adoption.size(), 1);
  EXPECT_GT(state.reshoot->connection_proof->new_registered, 5);
  EXPECT_TRUE(*stands_in_same_frame(first.colmap_dir / "authoritative",
                                    grown.colmap_dir / "authoritative",
                                    state.inputs->sources.front().names));
}

}  // namespace
}  // namespace torvane::pipeline
