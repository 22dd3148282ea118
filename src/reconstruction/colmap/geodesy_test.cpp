#include "reconstruction/colmap/geodesy.h"

namespace torvane::reconstruction {
namespace {

TEST(Geodesy, GivesMetresAroundTheReference) {
  const media::GpsFix equator = {.altitude = 10};
  const media::GpsFix fixes[] = {equator, {.latitude = 0.00001, .altitude = 10}, {}};
  const auto places = geodetic_to_local_enu(equator, fixes);
  const Point expected[] = {{0, 0, 0}, {0, 1.10574, 0}, {0, 0, -10}};
  for (size_t i = 0; i < 3; ++i)
    for (size_t axis = 0; axis < 3; ++axis) EXPECT_NEAR(places[i][axis], expected[i][axis], 1e-4);

  // Away from the equator a degree of longitude is shorter: 111.32 km · cos 60° and a little more.
  const media::GpsFix north = {.latitude = 60, .longitude = 10};
  const media::GpsFix east = {.latitude = 60, .longitude = 10.001};
  EXPECT_NEAR(geodetic_to_local_enu(north, {&east, 1})[0][0], 55.8, 0.01);
}

TEST(Geodesy, TakesTheRotationOutOfASimilarity) {
  const Matrix3 rotation =
      rotation_from_similarity({0, -2, 0, 5, 2, 0, 0, 6, 0, 0, 2, 7, 0, 0, 0, 1}, 2);
  EXPECT_EQ(rotation, (Matrix3{{{0, -1, 0}, {1, 0, 0}, {0, 0, 1}}}));
}

}  // namespace
}  // namespace torvane::reconstruction
