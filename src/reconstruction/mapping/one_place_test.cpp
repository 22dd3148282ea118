#include "reconstruction/mapping/one_place.h"

#include <numbers>
#include <random>

#include "reconstruction/colmap/test_database.h"
#include "reconstruction/rotation.h"

namespace torvane::reconstruction {
namespace {

class OnePlace : public ColmapTest {
 protected:
  // Ten pictures of things in a room, or on the ground below.
  struct Capture {
    Point step{};        // between two pictures, in metres
    double degrees = 0;  // by which the camera turns
    bool flat = false;
  };
  void take(const Capture& capture) {
    constexpr int kPictures = 10, kWidth = 1000, kHeight = 750;
    constexpr double kFocalLength = 720;
    std::mt19937 random(1);
    const auto between = [&](double low, double high) {
      return low + (high - low) * random() / 4294967296.0;
    };
    std::vector<Point> things;
    for (int i = 0; i < 1000; ++i) {
      const double angle = between(-1, 2.5), distance = between(2, 6);
      things.push_back(capture.flat ? Point{between(-4, 8), between(-2, 2), 4}
                                    : Point{distance * std::sin(angle), between(-2, 2),
                                            distance * std::cos(angle)});
    }

    std::string sql =
        fmt::format("BEGIN;{}INSERT INTO cameras VALUES(1,2,{},{});", kTables, kWidth, kHeight);
    std::vector<std::map<uint32_t, uint32_t>> seen(kPictures);  // things, and their keypoints
    for (int i = 0; i < kPictures; ++i) {
      const double angle = i * capture.degrees * std::numbers::pi / 180;
      std::vector<float> keypoints;
      for (uint32_t thing = 0; thing < things.size(); ++thing) {
        const double x = things[thing][0] - i * capture.step[0],
                     z = things[thing][2] - i * capture.step[2];
        const double depth = x * std::sin(angle) + z * std::cos(angle);
        const double column =
            kFocalLength * (x * std::cos(angle) - z * std::sin(angle)) / depth + kWidth / 2.0;
        const double row = kFocalLength * things[thing][1] / depth + kHeight / 2.0;
        if (depth < 0.1 || column < 0 || column > kWidth || row < 0 || row > kHeight) continue;
        seen[i][thing] = keypoints.size() / 2;
        keypoints.push_back(std::round(column));
        keypoints.push_back(std::round(row));
      }
      sql += fmt::format(
          "INSERT INTO images VALUES({0},'{0}',1);INSERT INTO keypoints VALUES({0},{1},2,{2});",
          i + 1, keypoints.size() / 2, hex_of(keypoints));
      for (int k = 0; k < i; ++k) {
        std::vector<uint32_t> matches;
        for (const auto& [thing, keypoint] : seen[k])
          if (seen[i].contains(thing)) matches.insert(matches.end(), {keypoint, seen[i][thing]});
        sql +=
            fmt::format("INSERT INTO two_view_geometries VALUES({},{},2,{},3);",
                        (k + 1) * ImagePair::kFactor + i + 1, matches.size() / 2, hex_of(matches));
      }
    }
    ASSERT_TRUE(platform::remove_file(path));
    change_database(path, sql + "COMMIT");
  }
  const Path path = folder / "database.db";
};

TEST_F(OnePlace, IsToldFromOneThatMoved) {
  const struct {
    const char* what;
    Capture capture;
    bool turned;
  } cases[] = {
      {"turned on the spot", {.degrees = 8}, true},
      {"held in a hand meanwhile", {.step = {0.005, 0, 0}, .degrees = 8}, true},
      {"carried around a corner", {.step = {0.2, 0, 0.1}, .degrees = 8}, false},
      {"carried along a wall", {.step = {0.3, 0, 0}}, false},
      {"flown over flat ground", {.step = {0.2, 0, 0}, .flat = true}, false},
      {"never moved", {}, true},
  };
  for (const auto& [what, capture, turned] : cases) {
    take(capture);
    EXPECT_EQ(taken_from_one_place(path), turned) << what;
  }
}

TEST_F(OnePlace, BelievesNoDatabaseBlindly) {
  const auto after = [&](const char* sql) {
    take({.degrees = 8});
    change_database(path, sql);
    const auto turned = taken_from_one_place(path);
    return turned ? (*turned ? "turned" : "moved") : turned.error().detail();
  };
  const std::string kUnavailable = "Generation artifact is missing, changed, or inconsistent";
  EXPECT_EQ(after("UPDATE cameras SET model=17"), "moved");  // panoramas
  EXPECT_EQ(after("DELETE FROM two_view_geometries"), "moved");
  EXPECT_EQ(after("UPDATE keypoints SET rows=1,data=zeroblob(8)"), kUnavailable);
  EXPECT_EQ(after("UPDATE keypoints SET rows=0,data=NULL"), kUnavailable);
  EXPECT_EQ(after("UPDATE two_view_geometries SET rows=2*rows,cols=1"), kUnavailable);
  EXPECT_EQ(after("DELETE FROM images"), kUnavailable);
}

}  // namespace
}  // namespace torvane::reconstruction
