#include "pipeline/reshoot/frozen_frame.h"

#include <gtest/gtest.h>

#include "platform/temporary_folder.h"
#include "reconstruction/colmap/model_writer.h"

namespace torvane::pipeline {
namespace {

using reconstruction::ColmapImage;

TEST(FrozenFrame, RoundingIsNoMove) {
  const platform::TemporaryFolder temporary;
  const auto model = [&](const char* name, const ColmapImage& image) {
    reconstruction::ColmapSparseModel written;
    written.cameras = {{.camera_id = 1,
                        .model_id = reconstruction::ColmapCameraModel::kSimpleRadial,
                        .width = 640,
                        .height = 480,
                        .params = {500, 320, 240, 0}}};
    written.images = {image, {.image_id = 2, .camera_id = 1, .name = "2.jpg"}};
    EXPECT_TRUE(write_colmap_model_binary(written, temporary.path() / name));
    return temporary.path() / name;
  };
  const ColmapImage image{.image_id = 1,
                          .camera_id = 1,
                          .name = "1.jpg",
                          .rotation = {0.6, 0.8, 0, 0},
                          .translation = {1000, 0, 0}};
  const Path base = model("base", image);
  const auto moved = [&](auto change, const std::vector<std::string>& frozen = {"1.jpg"}) {
    ColmapImage changed = image;
    change(changed);
    return !stands_in_same_frame(base, model("new", changed), frozen).value();
  };
  EXPECT_FALSE(moved([](ColmapImage&) {}));
  EXPECT_FALSE(moved([](ColmapImage& i) { i.rotation = {-0.6, -0.8, 0, 0}; }));
  EXPECT_TRUE(moved([](ColmapImage& i) { i.rotation = {0.8, 0.6, 0, 0}; }));
  EXPECT_FALSE(moved([](ColmapImage& i) { i.translation[0] = 1000.00001; }));
  EXPECT_TRUE(moved([](ColmapImage& i) { i.translation[0] = 1000.00002; }));
  EXPECT_TRUE(moved([](ColmapImage& i) { i.name = "other.jpg"; }));
  EXPECT_FALSE(moved([](ColmapImage& i) { i.translation[0] = 0; }, {"2.jpg"}));
}

}  // namespace
}  // namespace torvane::pipeline
