#include "reconstruction/colmap/imported_input.h"

#include "media/pictures/picture_fixtures.h"
#include "reconstruction/colmap/test_database.h"

namespace torvane::reconstruction {
namespace {

constexpr const char* kMismatch = "COLMAP 数据不完整或与图片不匹配，无法直接训练。";

class ImportedInputTest : public ColmapTest {
 protected:
  void write_input(const ColmapSparseModel& model) {
    ASSERT_TRUE(write_colmap_model_binary(model, input.model));
    for (const auto& image : model.images)
      write("images/" + image.name, picture(image.camera_id, model));
  }
  static std::string picture(uint32_t camera_id, const ColmapSparseModel& model) {
    const auto camera = std::ranges::find(model.cameras, camera_id, &ColmapCameraRecord::camera_id);
    // Only the header is read, and large pictures take long to make.
    std::string picture = media::fixtures::jpeg({8, 8});
    return picture.replace(picture.find("\xFF\xC0") + 5, 4,
                           media::fixtures::big_endian(camera->height, 2) +
                               media::fixtures::big_endian(camera->width, 2));
  }
  ColmapInput input = {.model = folder / "model", .images = folder / "images"};
};

TEST_F(ImportedInputTest, IsTheSameUntilAFileChanges) {
  const ColmapSparseModel model = small_scene();
  write_input(model);
  const auto first = validate_reusable_colmap_input(input).value();
  EXPECT_EQ(first.image_names, (std::vector<std::string>{"left 1.jpg", "right.jpg"}));
  EXPECT_EQ(first.points3d, 2u);
  EXPECT_EQ(first.camera_count, 1u);
  EXPECT_FALSE(first.uses_equirectangular || first.database_fits);
  input.identity = first.identity;
  EXPECT_EQ(validate_reusable_colmap_input(input), first);
  input.identity = std::string(64, '0');
  EXPECT_EQ(failure(validate_reusable_colmap_input(input)), "INPUT_CHANGED");

  input.identity = first.identity;
  std::filesystem::last_write_time(folder / "images/right.jpg",
                                   std::filesystem::file_time_type::clock::now());
  EXPECT_EQ(failure(validate_reusable_colmap_input(input)), "INPUT_CHANGED");
  input.identity = std::nullopt;
  const auto second = validate_reusable_colmap_input(input).value();
  EXPECT_NE(second.identity, first.identity);

  input.database = folder / "database.db";
  EXPECT_EQ(validate_reusable_colmap_input(input), second) << "a missing one";
  write_database(model, *input.database);
  const CancelToken cancelled;
  cancelled.cancel();
  EXPECT_TRUE(validate_reusable_colmap_input(input, cancelled).error().is_cancelled());
  write("database.db-wal", "of a program that has it open");
  EXPECT_FALSE(validate_reusable_colmap_input(input)->database_fits);
  ASSERT_TRUE(platform::remove_file(folder / "database.db-wal"));
  EXPECT_TRUE(validate_reusable_colmap_input(input)->database_fits);
  change_database(*input.database, "UPDATE keypoints SET rows=7");
  EXPECT_FALSE(validate_reusable_colmap_input(input)->database_fits);
}

TEST_F(ImportedInputTest, NeedsCamerasThatTheTrainerKnows) {
  using enum ColmapCameraModel;
  const std::pair<ColmapCameraRecord, bool> cameras[] = {
      {{1, kEquirectangular, 4000, 2000, {4000, 2000}}, true},
      {{1, kEquirectangular, 4000, 2000, {4000, 1999}}, false},
      {{1, kEquirectangular, 4000, 2001, {4000, 2001}}, false},
      {{1, kPinhole, 640, 480, {500, 0, 320, 240}}, false},
      {{1, kOpenCvFisheye, 640, 480, {500, 500, 320, 240, 0, 0, 0, 0}}, false},
      {{1, kFov, 640, 480, {500, 500, 320, 240, 0}}, false},
      {{1, kSimplePinhole, 16384, 8192, {500, 320, 240}}, true},
      {{1, kSimplePinhole, 20000, 10000, {500, 320, 240}}, false},
  };
  ColmapSparseModel model = small_scene();
  for (const auto& [camera, accepted] : cameras) {
    model.cameras = {camera};
    write_input(model);
    const auto result = validate_reusable_colmap_input(input);
    EXPECT_EQ(failure(result), accepted ? "no failure" : kMismatch)
        << camera.layout().name << camera.width;
    EXPECT_EQ(result && result->uses_equirectangular, accepted && camera.is_equirectangular());
  }
}

TEST_F(ImportedInputTest, NeedsEveryPicture) {
  ColmapSparseModel model = small_scene();
  write_input(model);
  EXPECT_TRUE(validate_reusable_colmap_input(input));
  write("images/right.jpg", media::fixtures::jpeg({640, 481}));
  EXPECT_EQ(failure(validate_reusable_colmap_input(input)), kMismatch) << "size";
  ASSERT_TRUE(platform::remove_file(folder / "images/right.jpg"));
  EXPECT_TRUE(validate_reusable_colmap_input(input).error().is_not_found());

  model.images[1].name = "another.jpg";
  write_input(model);
  ASSERT_TRUE(platform::remove_file(folder / "images/right.jpg"));
  EXPECT_EQ(validate_reusable_colmap_input(input)->image_names[1], "another.jpg");

  model.images.pop_back();
  model.images[0].observations = {};
  model.points.clear();
  write_input(model);
  EXPECT_EQ(failure(validate_reusable_colmap_input(input)), kMismatch) << "a single image";
}

}  // namespace
}  // namespace torvane::reconstruction
