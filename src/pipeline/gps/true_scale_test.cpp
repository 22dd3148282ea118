#include "pipeline/gps/true_scale.h"

#include <gtest/gtest.h>

namespace torvane::pipeline {
namespace {

using reconstruction::Point;

const media::GpsFix kOrigin = {.latitude = 48, .longitude = 11, .altitude = 100};

// A photo taken so many metres east, north and up of the origin.
GpsRecord photo(const std::string& name, const Point& place, double error = 1) {
  return {.name = name,
          .fix = {.latitude = 48 + place[1] / 111'192.7,
                  .longitude = 11 + place[0] / 74'625.2,
                  .altitude = 100 + place[2],
                  .horizontal_std = error,
                  .vertical_std = 20}};
}
std::vector<GpsRecord> photos(const std::vector<Point>& places, double error = 1) {
  std::vector<GpsRecord> records;
  for (const Point& place : places)
    records.push_back(photo(std::to_string(records.size()), place, error));
  return records;
}

const std::vector<Point> kSquare = {{0, 0, 0}, {10, 0, 0}, {0, 10, 0}, {10, 10, 0}, {5, 5, 0}};

TEST(GpsGeometry, TellsWhatPositionsAreGoodFor) {
  std::vector<GpsRecord> without_altitude = photos(kSquare);
  without_altitude[4].fix.altitude.reset();
  std::vector<GpsRecord> uncertain = photos(kSquare);
  uncertain[0].fix.horizontal_std = uncertain[1].fix.horizontal_std = 4;
  uncertain[2].fix.horizontal_std = 9;
  const struct {
    const char* what;
    std::vector<GpsRecord> records;
    bool sufficient, metric;
  } cases[] = {
      {"a square", photos(kSquare), true, true},
      {"a square with large errors", photos(kSquare, 4), false, false},
      {"the middle error counts", uncertain, false, false},
      {"one has no altitude", without_altitude, true, false},
      {"a line", photos({{0, 0, 0}, {4, 2, 0}, {8, 4, 0}, {12, 6, 0}, {16, 8, 0}}), true, false},
      {"two are the same place", photos({{0, 0, 0}, {10, 0, 0}, {0, 10, 0}, {5, 5, 0}, {5, 5, 9}}),
       true, false},
      {"two are half a metre away from others",
       photos({{0, 0, 0}, {0.3, 0.4, 0}, {10, 0, 0}, {10.3, 0.4, 0}, {5, 5, 0}}), true, true},
      {"all are the same place", photos({{0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {0, 0, 0}}),
       false, false},
      {"two, far enough apart", photos({{0, 0, 0}, {6, 0, 0}}), true, false},
      {"two, too near", photos({{0, 0, 0}, {4, 0, 0}}), false, false},
      {"one", photos({{0, 0, 0}}), false, false},
      {"none", {}, false, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(has_sufficient_gps_geometry(c.records, kOrigin), c.sufficient) << c.what;
    EXPECT_EQ(has_metric_gps_reference(c.records, kOrigin), c.metric) << c.what;
  }
}

TEST(GpsGeometry, AModelMustStandWhereMostPhotosWereTaken) {
  std::vector<Point> places;
  for (int i = 0; i < 10; ++i) places.push_back({i % 4 * 10.0, i / 4 * 10.0, 0});
  const std::vector<GpsRecord> records = photos(places);
  reconstruction::CameraCentres cameras;
  for (size_t i = 0; i < places.size(); ++i) cameras[std::to_string(i)] = places[i];
  cameras["0"][0] += 2.9;
  cameras["1"][2] += 59;
  cameras["2"][0] += 3.1;
  cameras["3"][2] += 61;
  EXPECT_TRUE(gps_alignment_is_consistent(cameras, records, kOrigin));
  cameras.erase("9");
  EXPECT_FALSE(gps_alignment_is_consistent(cameras, records, kOrigin));

  // A walk around a table: the positions lie apart because they are wrong.
  const std::vector<GpsRecord> around_a_table = photos(places, 6);
  for (size_t i = 0; i < places.size(); ++i)
    cameras[std::to_string(i)] = {12 + places[i][0] / 5, 9 + places[i][1] / 5, 0};
  EXPECT_TRUE(has_metric_gps_reference(around_a_table, kOrigin));
  EXPECT_FALSE(gps_alignment_is_consistent(cameras, around_a_table, kOrigin));
}

TEST(GpsGeometry, NoticesCamerasThatWereNotMoved) {
  const reconstruction::Similarity twice{.rotation = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}},
                                         .scale = 2};
  const reconstruction::CameraCentres before = {{"1", {5000, 0, 0}}, {"2", {0, 0.25, 0}}};
  const auto differ = [&](double x, double y) {
    return transformed_centres_differ(before, {{"1", {x, 0, 0}}, {"2", {0, y, 0}}}, twice);
  };
  EXPECT_FALSE(differ(10'000.05, 0.500005));
  EXPECT_TRUE(differ(10'000.2, 0.5));
  EXPECT_TRUE(differ(10'000, 0.50002));
  EXPECT_TRUE(transformed_centres_differ(before, {{"1", {10'000, 0, 0}}}, twice));
}

TEST(GpsGeometry, MeasuresFromThePhotoThatKnowsItsHeight) {
  std::vector<GpsRecord> records = photos(kSquare);
  records[0].fix.altitude.reset();
  EXPECT_EQ(choose_gps_origin({}, records)->longitude, records[1].fix.longitude);
  records[1].fix.latitude = records[1].fix.longitude = 0;
  EXPECT_EQ(choose_gps_origin({}, records)->longitude, records[2].fix.longitude) << "far off";
  EXPECT_EQ(choose_gps_origin(kOrigin, records)->longitude, 11);
  EXPECT_FALSE(choose_gps_origin({}, {}));
}

}  // namespace
}  // namespace torvane::pipeline
