// From pictures to a sparse model, with the engines of this machine.
#include "engines/engine_paths.h"
#include "platform/temporary_folder.h"
#include "reconstruction/colmap/database_check.h"
#include "reconstruction/colmap/validated_model.h"
#include "reconstruction/mapping/features.h"
#include "reconstruction/mapping/mapper.h"
#include "reconstruction/mapping/mapper_output.h"
#include "reconstruction/mapping/matching.h"

namespace torvane::reconstruction {
namespace {

TEST(SparseModel, AllPicturesOfACaptureFindTheirPlace) {
  const platform::TemporaryFolder temporary;
  const Path folder = temporary.path() / "work 1";
  ASSERT_TRUE(platform::create_folders(folder));
  const engines::ColmapStep step{.engines = engines::resolve_engine_dir(),
                                 .log = folder / "colmap.log"};
  const Path database = folder / "database.db", output = folder / "sparse";
  const Path images = step.engines.root.parent_path() / "sample/small/photos";

  std::vector<float> fractions;
  process::RunContext run;
  run.progress = [&](const process::StepProgress& progress) {
    if (progress.fraction) fractions.push_back(*progress.fraction);
  };
  // The step succeeds, and its progress only rises.
  const auto check = [&](const Result<>& result) {
    ASSERT_TRUE(result) << result.error().text();
    EXPECT_FALSE(fractions.empty());
    EXPECT_TRUE(std::ranges::is_sorted(fractions)) << fmt::format("{}", fmt::join(fractions, " "));
    fractions.clear();
  };
  check(run_colmap_feature_extractor({.database = database, .images = images, .max_features = 600},
                                     step, run));
  check(run_colmap_exhaustive_matcher({.database = database}, step, run));
  check(
      run_colmap_mapper({.database = database, .images = images, .output = output}, {}, step, run));

  const auto model = require_sparse_model(output, images, {});
  ASSERT_TRUE(model) << model.error().text();
  EXPECT_EQ(model->registered_images, 12u);
  EXPECT_EQ(model->input_images, 12u);
  EXPECT_GT(model->points, 100u);
  const auto loaded = load_validated_sparse_model(model->folder);
  ASSERT_TRUE(loaded) << loaded.error().text();
  EXPECT_EQ(loaded->images.size(), 12u);
  EXPECT_TRUE(database_fits_imported_model(database, *loaded));
}

}  // namespace
}  // namespace torvane::reconstruction
