// Later photos join a finished model, with the engines of this machine.
#include "pipeline/reshoot/frozen_frame.h"
#include "pipeline/test_reshoot.h"

namespace torvane::pipeline {
namespace {

using project::ProjectPaths;
using Reshoot = ReshootTest;

TEST_F(Reshoot, LaterPhotosJoinAFinishedModel) {
  const ProjectPaths first = projects.make({sample / "first"});
  generate(first);
  const auto before = all_files(first.root);
  const ProjectPaths grown = add_photos(projects, first, sample / "later");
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
