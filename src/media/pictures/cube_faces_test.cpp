#include "media/pictures/cube_faces.h"

#include <gtest/gtest.h>

#include <numbers>

namespace torvane::media {
namespace {

using Direction = std::array<double, 3>;
constexpr double kPi = std::numbers::pi;

Direction of_length_1(Direction d) {
  const double length = std::sqrt(d[0] * d[0] + d[1] * d[1] + d[2] * d[2]);
  return {d[0] / length, d[1] / length, d[2] / length};
}

// Every direction has a colour of its own, which changes evenly with it.
double shade(double part) { return 127.5 * (1 + part); }

Picture panorama_of_directions(PictureSize size) {
  Picture picture{.size = size, .channels = 4};
  for (uint32_t y = 0; y < size.height; ++y) {
    for (uint32_t x = 0; x < size.width; ++x) {
      const double longitude = ((x + 0.5) / size.width - 0.5) * 2 * kPi;
      const double latitude = ((y + 0.5) / size.height - 0.5) * kPi;
      const Direction d = {std::cos(latitude) * std::sin(longitude), std::sin(latitude),
                           std::cos(latitude) * std::cos(longitude)};
      for (double part : d) picture.samples.push_back(std::lround(shade(part)));
      picture.samples.push_back(200);
    }
  }
  return picture;
}

// From the face's camera back to the panorama's: v + 2 q x (q x v + w v) with the inverse rotation.
Direction turned_back(const std::array<double, 4>& rotation, const Direction& v) {
  const double w = rotation[0];
  const Direction q = {-rotation[1], -rotation[2], -rotation[3]};
  const auto cross = [](const Direction& a, const Direction& b) {
    return Direction{a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2],
                     a[0] * b[1] - a[1] * b[0]};
  };
  Direction inner = cross(q, v);
  for (size_t i = 0; i < 3; ++i) inner[i] += w * v[i];
  const Direction outer = cross(q, inner);
  return {v[0] + 2 * outer[0], v[1] + 2 * outer[1], v[2] + 2 * outer[2]};
}

// Since all faces show every direction in its colour, neighbours show the same where they overlap.
TEST(CubeFaces, ShowEveryDirectionWhereItLies) {
  constexpr PictureSize kSize{.width = 256, .height = 128};
  for (const uint32_t face_size : {64, 75}) {
    const CubeFaceRenderer renderer(kSize, face_size);
    const double focal = face_focal_length(face_size);
    const Picture panorama = panorama_of_directions(kSize);
    for (const CubeFace& face : kCubeFaces) {
      const Picture picture = renderer.render(panorama, face).value();
      ASSERT_EQ(picture.samples.size(), size_t{face_size} * face_size * 4);
      const uint8_t* pixel = picture.samples.data();
      for (uint32_t y = 0; y < face_size; ++y) {
        for (uint32_t x = 0; x < face_size; ++x, pixel += 4) {
          const Direction d =
              of_length_1(turned_back(face.rotation, {(x + 0.5 - face_size / 2.0) / focal,
                                                      (y + 0.5 - face_size / 2.0) / focal, 1}));
          // Nothing is known above the panorama's first row and below its last.
          const bool at_pole = std::abs(d[1]) > std::cos(kPi / kSize.height);
          for (int i = 0; i < 3; ++i)
            ASSERT_NEAR(pixel[i], shade(d[i]), at_pole ? 2.5 : 1.1) << face.name << x << ',' << y;
          ASSERT_EQ(pixel[3], 200);
        }
      }
    }
  }
}

TEST(CubeFaces, MixNeighbouringPixelsByTheirDistance) {
  // The front face's middle lies between the four pixels in the middle of the panorama.
  Picture panorama{.size = {.width = 8, .height = 4}, .channels = 4};
  panorama.samples.resize(8 * 4 * 4);
  const auto set = [&](int x, int y, uint8_t value) { panorama.samples[(y * 8 + x) * 4] = value; };
  set(3, 1, 10), set(4, 1, 20), set(3, 2, 40), set(4, 2, 255);
  const CubeFaceRenderer renderer(panorama.size, 1);
  EXPECT_EQ(renderer.render(panorama, kCubeFaces[0])->samples[0], 81);  // 81.25
  // Behind the camera the panorama's two ends meet.
  set(7, 1, 100), set(0, 1, 101), set(7, 2, 100), set(0, 2, 101);
  EXPECT_EQ(renderer.render(panorama, kCubeFaces[1])->samples[0], 101);  // 100.5

  CancelToken cancel;
  cancel.cancel();
  EXPECT_TRUE(renderer.render(panorama, kCubeFaces[0], cancel).error().is_cancelled());
}

}  // namespace
}  // namespace torvane::media
