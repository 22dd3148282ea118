#include "media/pictures/jpeg_codec.h"

#include <gmock/gmock.h>

#include "media/pictures/picture_fixtures.h"

namespace torvane::media {
namespace {

TEST(JpegCodec, RefusesWhatIsNotWhole) {
  const std::string bytes = fixtures::jpeg({.width = 64, .height = 32});
  const auto picture = decode_jpeg(bytes);
  ASSERT_TRUE(picture);
  EXPECT_EQ(picture->samples, std::vector<uint8_t>(64 * 32 * 3, 0x60));
  EXPECT_FALSE(decode_jpeg(std::string_view(bytes).substr(0, bytes.size() - 20)));
  EXPECT_FALSE(decode_jpeg("\xFF\xD8"));
}

// As a disk leaves them: a part holds only zeros, and both ends are there.
TEST(JpegCodec, FindsDamageInside) {
  std::string bytes = fixtures::jpeg({2000, 1500});
  ASSERT_GT(bytes.size(), 20'000u);
  EXPECT_TRUE(check_jpeg(bytes));
  bytes.replace(bytes.size() / 2, 8192, 8192, '\0');
  EXPECT_EQ(check_jpeg(bytes).error().io_kind(), IoKind::kInvalidData);
  EXPECT_FALSE(decode_jpeg(bytes));
}

TEST(JpegCodec, MixesTheInksOfPrinters) {
  const std::string printed = fixtures::jpeg({.width = 64, .height = 32}, {}, 4);
  for (const int channels : {3, 4}) {
    const auto picture = decode_jpeg(printed, channels);
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->samples[0], 0x60 * 0x60 / 255);
    EXPECT_EQ(picture->samples.back(), channels == 3 ? picture->samples[0] : 255);
  }
  const std::string exif = fixtures::orientation(6);
  const std::string written = *encode_jpeg(*decode_jpeg(printed), exif);
  EXPECT_THAT(written, testing::StartsWith("\xFF\xD8" + fixtures::exif_segment(exif)));
  EXPECT_NEAR(decode_jpeg(written)->samples[0], 0x60 * 0x60 / 255, 1);
}

TEST(JpegCodec, TakesNoScansWithoutEnd) {
  const std::string bytes = fixtures::jpeg({.width = 64, .height = 32}, {}, 3, true);
  EXPECT_TRUE(decode_jpeg(bytes));
  const size_t last = bytes.rfind("\xFF\xC4"), end = bytes.size() - 2;
  std::string many = bytes.substr(0, end);
  for (int i = 0; i < 1000; ++i) many += bytes.substr(last, end - last);
  EXPECT_FALSE(decode_jpeg(many + "\xFF\xD9"));
}

}  // namespace
}  // namespace torvane::media
