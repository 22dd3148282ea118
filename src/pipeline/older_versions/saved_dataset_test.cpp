#include "pipeline/older_versions/saved_dataset.h"

#include "media/pictures/picture_fixtures.h"
#include "reconstruction/colmap/panorama_faces.h"
#include "reconstruction/colmap/test_model.h"

namespace torvane::pipeline {
namespace {

using reconstruction::ColmapSparseModel;

TEST(SavedDataset, HoldsTheFacesOfPanoramas) {
  const platform::TemporaryFolder folder;
  const Path source = folder.path() / "sparse", dataset = folder.path() / "panorama-training";
  const ColmapSparseModel model{
      .cameras = {{1, reconstruction::ColmapCameraModel::kEquirectangular, 128, 64, {128, 64}}},
      .images = {{.image_id = 1,
                  .camera_id = 1,
                  .name = "a.jpg",
                  .rotation = {0.5, -0.5, 0.5, 0.5},
                  .translation = {1, -20, 3},
                  .observations = {{1, 2, 7}}}},
      .points = {{7, {1, 2, 3}, {4, 5, 6}, 0.5, {{1, 0}}}}};
  ASSERT_TRUE(reconstruction::write_colmap_model_binary(model, source));
  ASSERT_TRUE(platform::create_folders(folder.path() / "frames"));
  ASSERT_TRUE(
      platform::write_new_file(folder.path() / "frames/a.jpg", media::fixtures::jpeg({128, 64})));
  process::RunContext run;
  const ColmapSparseModel faces =
      reconstruction::write_panorama_face_model(
          model, {{.prepared_name = "a.jpg"}},
          {.panoramas = folder.path() / "frames", .output = dataset}, run)
          .value();
  const auto identity = identify_saved_dataset(dataset, source, {});
  ASSERT_TRUE(identity) << identity.error().text();

  for (const auto& change : std::initializer_list<void (*)(ColmapSparseModel&)>{
           [](auto& other) { other.images[4].rotation[1] += 2e-7; },
           [](auto& other) { other.images[4].translation[2] += 1e-5; },
           [](auto& other) { std::swap(other.images[0].name, other.images[1].name); }}) {
    ColmapSparseModel other = faces;
    change(other);
    ASSERT_TRUE(reconstruction::write_colmap_model_binary(other, dataset / "sparse/0"));
    EXPECT_FALSE(identify_saved_dataset(dataset, source, {}));
  }
  // A rotation can be written in two ways.
  ColmapSparseModel same = faces;
  for (double& part : same.images[2].rotation) part = -part;
  ASSERT_TRUE(reconstruction::write_colmap_model_binary(same, dataset / "sparse/0"));
  EXPECT_TRUE(identify_saved_dataset(dataset, source, {}));
}

}  // namespace
}  // namespace torvane::pipeline
