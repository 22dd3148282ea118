#include "media/photos/focal_length.h"

#include <gtest/gtest.h>

#include "media/pictures/picture_fixtures.h"

namespace torvane::media {
namespace {

using namespace fixtures;

constexpr PictureSize kSize{.width = 400, .height = 300};

class FocalLength : public testing::Test {
 protected:
  // In pixels; 0 where the photos state none. They are given by their EXIF data.
  double usual(const std::vector<std::string>& photos) {
    std::vector<Path> files;
    for (const std::string& block : photos) {
      files.push_back(folder.path() / fmt::format("{}.jpg", ++count));
      platform::write_new_file(files.back(), jpeg(kSize, exif_segment(block))).value();
    }
    return usual_focal_length(files).value().value_or(0);
  }

  const platform::TemporaryFolder folder;
  int count = 0;
};

TEST_F(FocalLength, IsReadAsColmapReadsIt) {
  const auto sensor = [](std::pair<uint32_t, uint32_t> millimetres, uint32_t resolution,
                         uint16_t unit) {
    return camera_exif({rational_tag(0x920A, {millimetres}),
                        rational_tag(0xA20E, {{resolution, 1}}), short_tag(0xA210, unit)});
  };
  const struct {
    const char* what;
    std::string block;
    double pixels;
  } cases[] = {
      {"a phone", focal_length_on_film(26), 300.4},
      {"a sensor in inches", sensor({4, 1}, 2540, 2), 400},
      {"a sensor in centimetres", sensor({4, 1}, 1000, 3), 400},
      {"no film",
       camera_exif({short_tag(0xA405, 0), rational_tag(0x920A, {{4, 1}}),
                    rational_tag(0xA20E, {{1000, 1}}), short_tag(0xA210, 3)}),
       400},
      {"nothing", exif({}), 0},
      {"no length", sensor({0, 1}, 1000, 3), 0},
      {"nothing to divide by", sensor({4, 0}, 1000, 3), 0},
      {"a sensor like a wall", sensor({4, 1}, 1, 3), 0},
      {"a sensor like dust", sensor({4, 1}, 10'000'000, 3), 0},
      {"a telescope", focal_length_on_film(65535), 0},
      {"a long lens for birds", focal_length_on_film(600), 0},
      {"no lens at all", focal_length_on_film(1), 0},
  };
  for (const auto& [what, block, pixels] : cases) EXPECT_NEAR(usual({block}), pixels, 0.1) << what;
}

TEST_F(FocalLength, OnePhotoSpeaksForNoOther) {
  const std::string phone = focal_length_on_film(26), other = focal_length_on_film(200);
  EXPECT_NEAR(usual({other, phone, phone}), 300.4, 0.1);
  EXPECT_NEAR(usual({focal_length_on_film(65535), exif({}), phone}), 300.4, 0.1);
  CancelToken cancelled;
  cancelled.cancel();
  EXPECT_TRUE(usual_focal_length({folder.path() / "1.jpg"}, cancelled).error().is_cancelled());
}

}  // namespace
}  // namespace torvane::media
