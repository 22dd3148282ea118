#include "pipeline/training/model_coverage.h"

#include "reconstruction/colmap/test_model.h"

namespace torvane::pipeline {
namespace {

using namespace reconstruction;

using ModelCoverageTest = ColmapTest;

TEST_F(ModelCoverageTest, CountsWhatRegisteredImagesSee) {
  ColmapSparseModel model = small_scene();
  model.points[1].track = {{2, 0}, {2, 1}, {1, 3}, {9, 0}};  // twice, out of range, unknown
  model.points.push_back({.point3d_id = 9, .track = {{1, 3}}});
  model.points.push_back({.point3d_id = 10});
  ASSERT_TRUE(write_colmap_model_binary(model, folder));
  write_text_model(model, folder / "text");
  for (const Path& path : {folder, folder / "text"}) {
    const auto coverage = measure_model_coverage(path).value();
    ASSERT_EQ(coverage.images.size(), 2u);
    EXPECT_EQ(coverage.images[1].name, "right.jpg");
    EXPECT_EQ(coverage.images[1].camera_size, (media::PictureSize{640, 480}));
    EXPECT_EQ(coverage.sparse_points, 4u);
    EXPECT_EQ(coverage.tracked_points, 2u);
    EXPECT_EQ(coverage.observations, 3u);
  }
  CancelToken cancelled;
  cancelled.cancel();
  EXPECT_TRUE(measure_model_coverage(folder, cancelled).error().is_cancelled());
}

TEST_F(ModelCoverageTest, RefusesInvalidTrainingData) {
  const std::pair<const char*, std::function<void(ColmapSparseModel&)>> faults[] = {
      {"panorama",
       [](auto& m) {
         m.cameras.push_back({2, ColmapCameraModel::kEquirectangular, 4, 2, {4, 2}});
       }},
      {"no image", [](auto& m) { m.images.clear(); }},
      {"image id", [](auto& m) { m.images[1].image_id = 1; }},
      {"image name", [](auto& m) { m.images[1].name = "left 1.jpg"; }},
      {"camera", [](auto& m) { m.images[1].camera_id = 5; }},
      {"no point", [](auto& m) { m.points.clear(); }},
  };
  for (const auto& [what, spoil] : faults) {
    ColmapSparseModel model = small_scene();
    spoil(model);
    ASSERT_TRUE(write_colmap_model_binary(model, folder));
    EXPECT_EQ(failure(measure_model_coverage(folder)),
              "Cannot calculate Splat budget from invalid training data")
        << what;
  }
  ASSERT_TRUE(write_colmap_model_binary(small_scene(), folder));
  write("images.bin", content("images.bin").substr(0, 100));
  EXPECT_EQ(failure(measure_model_coverage(folder)),
            "Cannot calculate Splat budget from invalid training data");
  ASSERT_TRUE(write_colmap_model_binary(small_scene(), folder));
  ASSERT_TRUE(platform::remove_file(folder / "points3D.bin"));
  EXPECT_TRUE(measure_model_coverage(folder).error().is_not_found());
}

}  // namespace
}  // namespace torvane::pipeline
