// The road from captures to the model, with the engines of this machine and a small capture.
#include "pipeline/dispatch.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/run/test_project.h"
#include "reconstruction/splats/identity.h"

namespace torvane::pipeline {
namespace {

class Generation : public testing::Test {
 protected:
  const TestProjects projects;
  const Path sample = projects.engines.root.parent_path() / "sample/small";
  process::RunContext context;
};

TEST_F(Generation, AVideoAndPhotosBecomeAModel) {
  const project::ProjectPaths paths = projects.make({sample / "walk.mp4", sample / "photos"});
  const auto result =
      dispatch_generation_run({.paths = paths, .engines = projects.engines}, context);
  ASSERT_TRUE(result) << result.error().text();
  const auto model = reconstruction::compute_gaussian_identity(paths.root / "final.ply");
  ASSERT_TRUE(model) << model.error().text();
  EXPECT_EQ(model->identity.splat_count, result->splat_count);
}

}  // namespace
}  // namespace torvane::pipeline
