#include "pipeline/stages/stages.h"
#include "pipeline/training/test_run.h"

namespace torvane::pipeline {
namespace {

using ImportedReconstructionStage = TrainingRun;

TEST_F(ImportedReconstructionStage, KnowsItsPanoramas) {
  model.cameras.push_back(
      {2, reconstruction::ColmapCameraModel::kEquirectangular, 64, 32, {64, 32}});
  model.images[1].camera_id = 2;
  write_model();
  write_picture("right.png", {64, 32});
  const Path own = folder / "own";
  ASSERT_TRUE(platform::create_folders(own));
  ASSERT_TRUE(platform::move_new(run.authoritative_model(), own / "sparse"));
  ASSERT_TRUE(platform::move_new(run.paths.frames_dir, own / "images"));
  run.state.inputs = InputCheckpoint{
      .request = {ReconstructionInput{{.model = own / "sparse", .images = own / "images"}}}};
  const auto take_in = [&] {
    const auto taken = take_imported_reconstruction(run);
    EXPECT_TRUE(taken) << taken.error().text();
    return run.inputs().sources.at(0).panorama_records;
  };
  const auto panoramas = take_in();
  ASSERT_EQ(panoramas.size(), 1u);
  EXPECT_EQ(panoramas[0].prepared_name, "right.png");

  // An earlier version has left them out. The user's own files may be away by now.
  run.inputs().sources[0].panorama_records.clear();
  ASSERT_TRUE(platform::remove_tree(own));
  EXPECT_EQ(take_in(), panoramas);
}

}  // namespace
}  // namespace torvane::pipeline
