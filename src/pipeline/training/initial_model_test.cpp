#include "pipeline/training/initial_model.h"

#include "pipeline/training/test_run.h"
#include "reconstruction/splats/test_model.h"

namespace torvane::pipeline {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// A run that adds captures to a project, whose splats are in its snapshot.
class InitialModel : public TrainingRun {
 protected:
  InitialModel() {
    run.state.reshoot.emplace().recipe.emplace().init_georeference = "frame";
    run.state.brush_training.dataset_identity = "set";
    begin_with({0, 0});
    sparse_points({0});
  }
  // At these places along the x axis.
  void sparse_points(const std::vector<double>& places) {
    model.points.clear();
    for (const double x : places)
      model.points.push_back(
          {.point3d_id = model.points.size() + 1, .position = {x, 0, 0}, .color = {255, 0, 0}});
    EXPECT_TRUE(reconstruction::write_colmap_model_binary(model, run.dataset() / "sparse/0"));
  }
  void begin_with(const std::vector<float>& places) {
    reconstruction::TestModel model;
    for (const float x : places) model.add({{"x", x}});
    replace(run.paths.root / "splats.ply", model.text());
    const std::string sha256 = sha256_text(model.text());
    run.state.reshoot->recipe->init_sha256 = sha256;
    run.inputs().execution_plan.emplace().training_seed.value =
        GaussianSnapshotSeed{"splats.ply", sha256, "frame"};
  }
  std::vector<std::string> in_dataset() const {
    auto names = *platform::list_folder(run.dataset());
    std::erase_if(names, [](const auto& name) { return !name.ends_with(".ply"); });
    return names;
  }
  auto archives() const {
    return platform::list_folder(run.paths.work_dir / "initialization-archive")
        .value_or(std::vector<std::string>());
  }
};

TEST_F(InitialModel, LiesWhereTheTrainerLooks) {
  for (int again = 0; again < 2; ++again) {
    const auto placed = place_initialization(run);
    ASSERT_TRUE(placed) << placed.error().text();
    EXPECT_EQ((*placed)->identity.splat_count, 2u);
    EXPECT_TRUE(verify_initialization_before_start(run.paths.root, run.dataset(), *placed, {}));
    EXPECT_THAT(archives(), IsEmpty());
  }
  // A training fallback begins with the sparse points, perhaps of another dataset.
  run.inputs().execution_plan->training_seed.value = SparsePointsSeed();
  EXPECT_FALSE(place_initialization(run)->has_value());
  EXPECT_THAT(in_dataset(), IsEmpty());
  EXPECT_EQ(archives().size(), 1u);
  run.state.brush_training.dataset_identity = "other set";
  EXPECT_TRUE(place_initialization(run));
}

TEST_F(InitialModel, HasSplatsWhereOnlyNewCapturesLook) {
  begin_with({0, 1, 2, 3});
  sparse_points({0.4, 1.4, 2.4, 20, 21, 22});
  const auto placed = place_initialization(run);
  ASSERT_TRUE(placed) << placed.error().text();
  EXPECT_EQ((*placed)->new_splats, 3u);
  EXPECT_EQ((*placed)->identity.splat_count, 7u);
  EXPECT_TRUE(verify_initialization_before_start(run.paths.root, run.dataset(), *placed, {}));
  const std::string splats = *platform::read_file(run.dataset() / "init.ply");
  for (const auto& [splat, x] : {std::pair(3, 3), {4, 20}, {6, 22}})
    EXPECT_EQ(reconstruction::value_in(splats, splat, "x"), x);
  EXPECT_GT(reconstruction::value_in(splats, 4, "f_dc_0"), 1);
  EXPECT_EQ(reconstruction::value_in(splats, 4, "rot_0"), 1);
  EXPECT_TRUE(place_initialization(run));
  EXPECT_THAT(archives(), IsEmpty());
}

TEST_F(InitialModel, GoesWhereGpsHasPlacedTheModel) {
  ASSERT_TRUE(place_initialization(run));
  run.state.gps = GpsCheckpoint{
      .status = "complete",
      .transform = reconstruction::Similarity{
          .rotation = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}}, .scale = 2, .translation = {1, 2, 3}}};
  const auto placed = place_initialization(run);
  ASSERT_TRUE(placed) << placed.error().text();
  const std::string splats = *platform::read_file(run.dataset() / "init.ply");
  EXPECT_NEAR(reconstruction::value_in(splats, 1, "y"), 2, 1e-6);
  EXPECT_NEAR(reconstruction::value_in(splats, 1, "scale_0"), std::log(2), 1e-6);
  EXPECT_EQ(archives().size(), 1u);
}

TEST_F(InitialModel, FilesOfOthersStay) {
  replace(run.dataset() / "init.ply", reconstruction::TestModel().add({}).text());
  EXPECT_THAT(place_initialization(run).error().text(), HasSubstr("ownership is unproven"));
  EXPECT_THAT(in_dataset(), ElementsAre("init.ply"));
  // What is left of a run that was killed before it could write the receipt is its own.
  replace(run.dataset() / "init.ply", *platform::read_file(run.paths.root / "splats.ply"));
  EXPECT_TRUE(archive_owned_initialization(run));
  EXPECT_THAT(in_dataset(), IsEmpty());
}

}  // namespace
}  // namespace torvane::pipeline
