// A small scene for tests: two pictures of three points, seen with one camera.
#pragma once

#include <gtest/gtest.h>

#include <set>

#include "platform/temporary_folder.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/model_writer.h"

namespace torvane::reconstruction {

inline ColmapSparseModel small_scene() {
  const ColmapCameraRecord camera = {
      1, ColmapCameraModel::kPinhole, 640, 480, {500, 500, 320, 240}};
  const ColmapImage left = {.image_id = 1,
                            .camera_id = 1,
                            .name = "left 1.jpg",
                            .observations = {{100.5, 50, 7}, {320, 240, 8}, {1, 2}}};
  const ColmapImage right = {.image_id = 2,
                             .camera_id = 1,
                             .name = "right.jpg",
                             .rotation = {0.8, 0, 0.6, 0},
                             .translation = {-1, 0.25, 0},
                             .observations = {{330, 240, 8}, {90, 50, 7}}};
  return {.cameras = {camera},
          .images = {left, right},
          .points = {{7, {-1, -0.5, 4}, {255, 0, 9}, 0.5, {{1, 0}, {2, 1}}},
                     {8, {0, 0, 5}, {1, 2, 3}, 0.25, {{2, 0}, {1, 1}}}}};
}

// COLMAP's text form.
inline void write_text_model(const ColmapSparseModel& model, const Path& folder) {
  std::string cameras = "# Camera list\n", images = "# Image list\n", points = "# Points\n";
  for (const auto& camera : model.cameras)
    cameras += fmt::format("{} {} {} {} {}\n", camera.camera_id, camera.layout().name, camera.width,
                           camera.height, fmt::join(camera.params, " "));
  for (const auto& image : model.images) {
    images += fmt::format("{} {} {} {} {}\n", image.image_id, fmt::join(image.rotation, " "),
                          fmt::join(image.translation, " "), image.camera_id, image.name);
    for (const auto& seen : image.observations)
      images += fmt::format("{} {} {} ", seen.x, seen.y, static_cast<int64_t>(seen.point3d_id));
    images += '\n';
  }
  for (const auto& point : model.points) {
    points += fmt::format("{} {} {} {}", point.point3d_id, fmt::join(point.position, " "),
                          fmt::join(point.color, " "), point.error);
    for (const auto& seen : point.track)
      points += fmt::format(" {} {}", seen.image_id, seen.point2d_index);
    points += '\n';
  }
  ASSERT_TRUE(platform::create_folders(folder));
  for (const auto& [name, text] :
       {std::pair{"cameras.txt", cameras}, {"images.txt", images}, {"points3D.txt", points}}) {
    ASSERT_TRUE(platform::remove_file(folder / name));
    ASSERT_TRUE(platform::write_new_file(folder / name, text));
  }
}

// As if the mapper had not found the place of these.
inline void lose_pictures(const std::vector<std::string>& names, const Path& folder) {
  auto model = *read_colmap_sparse_model(folder, ModelForm::kBinary);
  std::set<uint32_t> images;
  for (const auto& image : model.images)
    if (std::ranges::count(names, image.name) > 0) images.insert(image.image_id);
  std::set<uint64_t> points;
  for (const auto& point : model.points)
    for (const auto& seen : point.track)
      if (images.contains(seen.image_id)) points.insert(point.point3d_id);
  std::erase_if(model.images, [&](const auto& image) { return images.contains(image.image_id); });
  std::erase_if(model.points, [&](const auto& point) { return points.contains(point.point3d_id); });
  for (auto& image : model.images)
    for (auto& seen : image.observations)
      if (points.contains(seen.point3d_id)) seen.point3d_id = seen.kNoPoint;
  ASSERT_TRUE(write_colmap_model_binary(model, folder));
}

class ColmapTest : public testing::Test {
 protected:
  void write(const Path& name, std::string_view bytes) {
    ASSERT_TRUE(platform::create_folders((folder / name).parent_path()));
    ASSERT_TRUE(platform::remove_file(folder / name));
    ASSERT_TRUE(platform::write_new_file(folder / name, bytes));
  }
  std::string content(const Path& name) { return platform::read_file(folder / name).value(); }

  platform::TemporaryFolder temporary;
  const Path folder = temporary.path();
};

// What a refused call says.
std::string failure(const auto& result) { return result ? "no failure" : result.error().detail(); }

}  // namespace torvane::reconstruction
