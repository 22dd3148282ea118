#include "reconstruction/colmap/photographed.h"

#include <gmock/gmock.h>

#include <numbers>

#include "json/json.h"
#include "json/record.h"
#include "media/pictures/picture_fixtures.h"
#include "reconstruction/colmap/test_model.h"

namespace torvane::reconstruction {

// Cameras of two real captures.
struct RealPhoto : HeldPhoto {
  static const json::Type& json();
};
JSON_RECORD(RealPhoto, required("right", &RealPhoto::right), required("down", &RealPhoto::down),
            required("forward", &RealPhoto::forward));
struct RealPhotos {
  std::vector<RealPhoto> fox, sceaux;
  static const json::Type& json();
};
JSON_RECORD(RealPhotos, required("fox", &RealPhotos::fox), required("sceaux", &RealPhotos::sceaux));

namespace {

constexpr double kDegrees = 180 / std::numbers::pi;

double angle(const Point& a, const Point& b) { return std::acos(dot(a, b)) * kDegrees; }

// `roll` turns the camera about the way it looks.
HeldPhoto photo(double heading, double tilt, double roll) {
  const double h = heading / kDegrees, t = tilt / kDegrees, r = roll / kDegrees;
  const Point right = {std::cos(h), 0, -std::sin(h)};
  const Point forward = {std::cos(t) * std::sin(h), -std::sin(t), std::cos(t) * std::cos(h)};
  const Point down = cross(forward, right);
  HeldPhoto held{.forward = forward};
  for (size_t i = 0; i < 3; ++i) {
    held.right[i] = std::cos(r) * right[i] + std::sin(r) * down[i];
    held.down[i] = std::cos(r) * down[i] - std::sin(r) * right[i];
  }
  return held;
}

TEST(FindUp, IsWhatPhotographersTookForIt) {
  const Point up = {0, -1, 0};
  const auto found = [](auto heading, auto tilt, auto roll) {
    std::vector<HeldPhoto> photos;
    for (int i = 0; i < 20; ++i) photos.push_back(photo(heading(i), tilt(i), roll(i)));
    return find_up(photos);
  };
  const auto always = [](double degrees) { return [=](int) { return degrees; }; };
  const auto around = [](int i) { return 18.0 * i; };
  const auto arc = [](int i) { return 3.0 * i; };
  const auto unsteady = [](int i) { return i % 3 - 1.0; };
  EXPECT_LT(angle(found(around, always(-40), unsteady), up), 1) << "round a table";
  EXPECT_LT(angle(found(arc, always(25), unsteady), up), 3) << "before a castle";
  EXPECT_LT(angle(found(arc, always(10), [](int i) { return i % 5 ? 0.0 : 90.0; }), up), 3)
      << "some on their side";
  EXPECT_LT(angle(found(always(0), always(0), always(0)), up), 1) << "from a tripod";
  EXPECT_LT(angle(found(around, always(-89), around), up), 2) << "from above";
  EXPECT_LT(angle(found([](int i) { return i % 2 ? 180.0 : 0.0; }, always(-90), always(0)), up), 1)
      << "from above, to and fro";
}

TEST(FindUp, IsThatOfRealPhotographers) {
  const auto [fox, sceaux] =
      json::read<RealPhotos>(platform::read_file(HELD_PHOTOS).value()).value();
  for (const auto& photos : {fox, sceaux}) {
    const Point up = find_up(std::vector<HeldPhoto>(photos.begin(), photos.end()));
    std::vector<double> rolls;
    for (const HeldPhoto& photo : photos) rolls.push_back(std::abs(90 - angle(photo.right, up)));
    std::ranges::sort(rolls);
    EXPECT_LT(rolls[rolls.size() / 2], 4);
    EXPECT_LT(up[1], -0.98);
  }
}

class PhotographedTest : public ColmapTest {
 protected:
  void write_dataset(const ColmapSparseModel& model) {
    ASSERT_TRUE(write_colmap_model_binary(model, folder / dataset / "sparse/0"));
    for (const ColmapImage& image : model.images) write(dataset / "images" / image.name, "");
  }
  // A wall of points, and photos from places along it with how many points each shows.
  ColmapSparseModel wall(const std::vector<std::pair<std::string, size_t>>& photos) {
    ColmapSparseModel model = small_scene();
    model.images.clear();
    model.points.clear();
    for (uint64_t i = 0; i < 10; ++i)
      model.points.push_back({.point3d_id = i + 1, .position = {i - 4.5, 0, 10}});
    for (uint32_t k = 0; const auto& [name, sees] : photos) {
      model.images.push_back(
          {.image_id = ++k, .camera_id = 1, .name = name, .translation = {-1.0 * k, 0, 0}});
      for (uint32_t i = 0; i < sees; ++i) {
        model.images.back().observations.push_back({1, 1, i + 1});
        model.points[i].track.push_back({k, i});
      }
    }
    return model;
  }
  const Path dataset = "work/brush/dataset";
};

TEST_F(PhotographedTest, BeginsWithThePhotoThatShowsWhatOthersShow) {
  EXPECT_FALSE(find_photographed(folder));
  write_dataset(
      wall({{"walk 1.jpg", 3}, {"walk 10.jpg", 4}, {"walk 2.jpg", 8}, {"walk 3.jpg", 7}}));
  const Photographed all = find_photographed(folder).value();
  EXPECT_EQ(all.first.image_name, "walk 2.jpg");
  EXPECT_LT(angle(all.up, {0, -1, 0}), 0.1);
  std::vector<double> places;
  for (const PhotoCamera& camera : all.cameras) places.push_back(camera.position[0]);
  EXPECT_THAT(places, testing::ElementsAre(1, 3, 4, 2)) << "as they were taken";
  EXPECT_EQ(all.cameras[0].forward, (Point{0, 0, 1}));

  // A photo that is gone tells no more how it was held.
  ASSERT_TRUE(platform::remove_file(folder / dataset / "images/walk 2.jpg"));
  EXPECT_EQ(find_photographed(folder)->first.image_name, "walk 3.jpg");
}

TEST_F(PhotographedTest, KnowsHowPhotosAreShown) {
  namespace fixtures = media::fixtures;
  write_dataset(wall({{"1.jpg", 3}, {"2.jpg", 4}}));
  const std::string photo =
      fixtures::jpeg({640, 480}, fixtures::exif_segment(fixtures::orientation(6)));
  for (const char* name : {"1.jpg", "2.jpg"}) write(dataset / "images" / name, photo);
  const Photographed all = find_photographed(folder).value();
  EXPECT_LT(angle(all.up, {-1, 0, 0}), 1);
  EXPECT_EQ(all.first.up, (Point{-1, 0, 0}));
}

TEST_F(PhotographedTest, RatherBeginsFromTheSideThanFromAbove) {
  ColmapSparseModel model = wall({{"1.jpg", 8}, {"2.jpg", 8}, {"above.jpg", 9}});
  model.images[2].rotation = {std::sqrt(0.5), std::sqrt(0.5), 0, 0};
  write_dataset(model);
  EXPECT_EQ(find_photographed(folder)->first.image_name, "1.jpg");
}

TEST_F(PhotographedTest, LooksFromPanoramasToWhereMostIs) {
  ColmapSparseModel model = wall({{"front.png", 0}, {"back.png", 0}});
  model.images[0].rotation = {0, 0, 1, 0};
  write_dataset(model);
  EXPECT_EQ(find_photographed(folder)->first.image_name, "back.png");
}

TEST_F(PhotographedTest, OfLargeCapturesSomeCamerasAreEnough) {
  std::vector<std::pair<std::string, size_t>> photos;
  for (int i = 0; i < 1200; ++i) photos.emplace_back(fmt::format("{}.jpg", i), 1);
  write_dataset(wall(photos));
  const auto cameras = find_photographed(folder)->cameras;
  ASSERT_EQ(cameras.size(), 500);
  EXPECT_EQ(cameras[0].position[0], 1);
  EXPECT_GT(cameras[499].position[0], 1190);
}

}  // namespace
}  // namespace torvane::reconstruction
