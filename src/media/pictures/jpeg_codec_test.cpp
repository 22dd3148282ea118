#include "media/pictures/jpeg_codec.h"

#include <gtest/gtest.h>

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
  EXPECT_FALSE(decode_jpeg(fixtures::jpeg({.width = 64, .height = 32}, {}, 4)));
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
