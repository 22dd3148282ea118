#include "media/pictures/colour_profile.h"

#include <gmock/gmock.h>

#include "media/pictures/picture_codec.h"
#include "media/pictures/picture_fixtures.h"
#include "platform/files.h"

namespace torvane::media {
namespace {

using namespace fixtures;
using testing::ElementsAreArray;

class Colours : public testing::Test {
 protected:
  Path file(std::string_view bytes) {
    const Path path = folder.path() / "picture";
    EXPECT_TRUE(platform::remove_file(path));
    EXPECT_TRUE(platform::write_new_file(path, bytes));
    return path;
  }
  // What becomes of one colour.
  std::vector<uint8_t> shown(std::string_view bytes, std::vector<uint8_t> colour) {
    const auto profile = ColourProfile::of(file(bytes));
    Picture picture{.size = {1, 1}, .channels = static_cast<int>(colour.size()), .samples = colour};
    if (profile) profile->convert_to_srgb(picture);
    return picture.samples;
  }

  platform::TemporaryFolder folder;
  const std::vector<uint8_t> red = {255, 0, 0}, green = {0, 255, 0};
};

TEST_F(Colours, AreThoseThatTheFileMeans) {
  const std::string turned = colour_profile(true), srgb = colour_profile(false);
  const PictureSize size = {8, 8};
  EXPECT_EQ(shown(jpeg(size, profile_segment(turned)), red), green);
  EXPECT_EQ(shown(png(size, profile_chunk(turned)), red), green);
  EXPECT_THAT(shown(png(size, profile_chunk(turned)), {255, 0, 0, 77}),
              ElementsAreArray({0, 255, 0, 77}));
  EXPECT_EQ(shown(png(size, profile_chunk(turned)), {200}), std::vector<uint8_t>{200}) << "grey";
  // A large one is spread over segments, in any order.
  const std::string parts = profile_segment(std::string_view(turned).substr(100), 2, 2) +
                            profile_segment(std::string_view(turned).substr(0, 100), 1, 2);
  EXPECT_EQ(shown(jpeg(size, parts), red), green);
  // Its red is 219 in Adobe RGB.
  EXPECT_EQ(shown(jpeg(size, exif_segment(adobe_rgb())), {219, 0, 0}), red);

  // These photos can be used as they are.
  for (const std::string& plain :
       {jpeg(size), jpeg(size, profile_segment(srgb)), png(size, profile_chunk(srgb)),
        jpeg(size, profile_segment(turned.substr(0, 200))),
        jpeg(size, exif_segment(orientation(6))), std::string("no picture")})
    EXPECT_FALSE(ColourProfile::of(file(plain)));
}

TEST_F(Colours, AreWrittenInSrgb) {
  const std::string turned = colour_profile(true), row = std::string("\xFF\0\0", 3);
  const Path photo =
      file(png({1, 1}, 8, 2, row, profile_chunk(turned) + chunk("eXIf", orientation(6))));
  const std::string before = *platform::read_file(photo);
  const Path written = folder.path() / "written";
  ASSERT_TRUE(write_in_srgb(photo, ColourProfile::of(photo), written));
  const std::string bytes = *platform::read_file(written);
  EXPECT_EQ(decode_picture(bytes)->samples, green);
  EXPECT_THAT(bytes, testing::HasSubstr(chunk("eXIf", orientation(6))));
  EXPECT_FALSE(ColourProfile::of(written));
  EXPECT_EQ(*platform::read_file(photo), before);
}

}  // namespace
}  // namespace torvane::media
