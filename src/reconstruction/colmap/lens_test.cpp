#include "reconstruction/colmap/lens.h"

#include <gtest/gtest.h>

namespace torvane::reconstruction {
namespace {

TEST(Lenses, DrawWhereColmapDoes) {
  using enum ColmapCameraModel;
  // What is seen at (0.3, -0.2, 1).
  const struct {
    ColmapCameraModel model;
    std::vector<double> params;
    double x, y;
  } cases[] = {
      {kSimplePinhole, {500, 320, 240}, 470, 140},
      {kPinhole, {500, 510, 320, 240}, 470, 138},
      {kSimpleRadial, {500, 320, 240, -0.1}, 468.05, 141.3},
      {kRadial, {500, 320, 240, -0.1, 0.02}, 468.1007, 141.2662},
      {kOpenCv, {500, 510, 320, 240, -0.1, 0.02, 0.001, -0.002}, 467.7307, 139.521024},
      {kFullOpenCv,
       {500, 510, 320, 240, -0.1, 0.02, 0.001, -0.002, 0.003, 0.04, -0.005, 0.006},
       466.975998,
       140.034221},
      {kOpenCvFisheye, {500, 510, 320, 240, -0.1, 0.02, 0.003, 0.04}, 462.283489, 143.247227},
      {kSimpleRadialFisheye, {500, 320, 240, -0.1}, 462.240276, 145.17315},
      {kRadialFisheye, {500, 320, 240, -0.1, 0.02}, 462.281564, 145.145624},
      {kFov, {500, 510, 320, 240, 0.9}, 474.942377, 134.639184},
      {kFov, {500, 510, 320, 240, 0}, 470, 138},
      {kThinPrismFisheye,
       {500, 510, 320, 240, -0.1, 0.02, 0.001, -0.002, 0.003, 0.04, 0.001, -0.002},
       462.002541,
       143.336486},
  };
  for (const auto& [model, params, x, y] : cases) {
    const auto place = Lens::of({1, model, 640, 480, params})->project(0.3, -0.2);
    EXPECT_NEAR(place[0], x, 1e-5) << static_cast<int>(model);
    EXPECT_NEAR(place[1], y, 1e-5) << static_cast<int>(model);
  }
  EXPECT_FALSE(Lens::of({1, kEquirectangular, 640, 320, {640, 320}}));
  EXPECT_FALSE(Lens::of({1, kRadTanThinPrismFisheye, 640, 480, std::vector<double>(16, 1.0)}));
}

}  // namespace
}  // namespace torvane::reconstruction
