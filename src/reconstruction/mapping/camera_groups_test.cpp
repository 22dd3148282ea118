#include "reconstruction/mapping/camera_groups.h"

#include <gmock/gmock.h>

#include "media/pictures/picture_fixtures.h"
#include "reconstruction/colmap/model_writer.h"
#include "reconstruction/mapping/scripted_colmap.h"

namespace torvane::reconstruction {
namespace {

using namespace media::fixtures;
using testing::HasSubstr;

TEST(CameraGroups, HavePhotosOfOneStoredSize) {
  const platform::TemporaryFolder folder;
  const auto write = [&](const char* name, media::PictureSize size, uint16_t turned) {
    platform::write_new_file(folder.path() / name, png(size, chunk("eXIf", orientation(turned))))
        .value();
  };
  write("level.png", {.width = 40, .height = 30}, 1);
  write("upright.png", {.width = 30, .height = 40}, 6);  // both are shown level
  write("small.png", {.width = 40, .height = 22}, 1);
  const auto group = [&](std::vector<std::string> names, std::optional<uint32_t> policy) {
    return group_photos_by_camera(folder.path(), names, policy);
  };

  EXPECT_EQ(group({"level.png", "upright.png", "level.png"}, 2),
            (CameraGroups{{"upright.png"}, {"level.png", "level.png"}}));
  EXPECT_EQ(group({"level.png", "level.png"}, 1), (CameraGroups{{"level.png", "level.png"}}));
  EXPECT_EQ(group({"level.png", "small.png"}, {}), (CameraGroups{{"level.png"}, {"small.png"}}));
  EXPECT_THAT(group({"level.png", "upright.png"}, 1).error().text(),
              HasSubstr("30×40，预期 40×30"));
  EXPECT_THAT(group({"level.png", "small.png"}, 2).error().text(), HasSubstr("40×22，预期 40×30"));
  EXPECT_EQ(group({"level.png"}, 3).error().detail(),
            "Unsupported camera grouping policy version: 3");
  EXPECT_FALSE(group({"../level.png"}, 2));
  EXPECT_FALSE(group({}, 2));
}

TEST(ReusableCamera, IsTheOnlyOneAndFitsAllPictures) {
  const platform::TemporaryFolder folder;
  const Path model = folder.path() / "model", database = folder.path() / "database.db";
  platform::write_new_file(folder.path() / "a.png", png({.width = 40, .height = 30})).value();
  platform::write_new_file(folder.path() / "turned.png",
                           png({.width = 40, .height = 30}, chunk("eXIf", orientation(3))))
      .value();
  const ColmapCameraRecord camera{5, ColmapCameraModel::kSimpleRadial, 40, 30, {50, 20, 15, 0}};
  const auto reusable = [&](std::vector<ColmapCameraRecord> cameras, const char* name = "a.png") {
    write_colmap_model_binary({.cameras = std::move(cameras), .images = {}, .points = {}}, model)
        .value();
    const auto found = find_reusable_camera(model, database, folder.path(), {name});
    EXPECT_TRUE(found) << found.error().text();
    return found.value_or(std::nullopt);
  };
  make_database(database, 1, {});
  EXPECT_EQ(reusable({camera}), 5u);
  EXPECT_EQ(reusable({camera}, "turned.png"), std::nullopt);
  auto other = camera;
  other.camera_id = 6;
  EXPECT_EQ(reusable({camera, other}), std::nullopt);
  other.height = 31;
  EXPECT_EQ(reusable({other}), std::nullopt);
  EXPECT_EQ(reusable({{5, ColmapCameraModel::kEquirectangular, 40, 30, {40, 30}}}), std::nullopt);
}

}  // namespace
}  // namespace torvane::reconstruction
