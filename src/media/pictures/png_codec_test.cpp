#include "media/pictures/png_codec.h"

#include <gmock/gmock.h>

#include "media/pictures/picture_fixtures.h"
#include "media/pictures/png_camera_metadata.h"

namespace torvane::media {
namespace {

using namespace fixtures;
using testing::ElementsAre;

TEST(PngCodec, ReadsEveryKindAndWritesItBack) {
  constexpr PictureSize kSize{2, 1};
  const std::string palette = chunk("PLTE", "\1\2\3\4\5\6");
  const struct {
    const char* name;
    std::string bytes;
    int channels, sample_bytes;
    std::vector<uint8_t> samples;
  } cases[] = {
      {"1 bit", png(kSize, 1, 0, "\x40"), 1, 1, {0, 255}},
      {"grey and alpha", png(kSize, 8, 4, "\1\2\3\4"), 2, 1, {1, 2, 3, 4}},
      {"palette", png(kSize, 8, 3, std::string("\1\0", 2), palette), 3, 1, {4, 5, 6, 1, 2, 3}},
      {"transparent entry",
       png(kSize, 8, 3, std::string("\1\0", 2), palette + chunk("tRNS", "\7")),
       4,
       1,
       {4, 5, 6, 255, 1, 2, 3, 7}},
      {"16 bits", png(kSize, 16, 0, "\1\2\3\4"), 1, 2, {2, 1, 4, 3}},
  };
  for (const auto& [name, bytes, channels, sample_bytes, samples] : cases) {
    const auto picture = decode_png(bytes);
    ASSERT_TRUE(picture) << name << picture.error().text();
    EXPECT_EQ(*picture, (Picture{kSize, channels, sample_bytes, samples})) << name;
    EXPECT_EQ(*decode_png(*encode_png(*picture)), *picture) << name;
  }
}

TEST(PngCodec, RefusesDamageAndMoreThanMemoryHolds) {
  const std::string whole = png({20, 10});
  EXPECT_EQ(decode_png(whole.substr(0, whole.size() - 20)).error().detail(),
            "unexpected end of file");
  EXPECT_EQ(decode_png("no picture").error().detail(), "Not a PNG file");
  EXPECT_EQ(decode_png("\x89PNG\r\n\x1a\n" +
                       chunk("IHDR", big_endian(100'000, 4) + big_endian(100'000, 4) +
                                         std::string("\x8\2\0\0\0", 5)) +
                       chunk("IDAT", ""))
                .error()
                .io_kind(),
            IoKind::kOutOfMemory);
}

TEST(PngCameraMetadata, IsTakenFromWholePngsOnly) {
  constexpr PictureSize kSize{8, 4};
  const platform::TemporaryFolder temporary;
  int count = 0;
  const auto read = [&](std::string_view bytes, PictureSize size = {8, 4}) {
    const Path path = temporary.path() / std::to_string(++count);
    EXPECT_TRUE(platform::write_new_file(path, bytes));
    return read_png_camera_metadata(path, size);
  };
  const std::string exif_chunk = chunk("eXIf", orientation(3));
  const std::string whole =
      png(kSize, exif_chunk + chunk("iTXt", "XML:com.adobe.xml") + xmp_chunk("<a/>"));
  const auto kept = read(whole);
  ASSERT_TRUE(kept) << kept.error().text();
  ASSERT_EQ(kept->size(), 2);
  EXPECT_EQ((*kept)[0].data, orientation(3));
  EXPECT_EQ((*kept)[1].type, "iTXt");

  for (const std::string& bytes : {std::string("short"), jpeg(kSize), png(kSize)})
    EXPECT_EQ(read(bytes)->size(), 0);
  EXPECT_EQ(read(whole, {4, 8})->size(), 0) << "another picture";

  std::string damaged = whole;
  damaged[damaged.find("eXIf") + 6] ^= 1;
  const std::string header = png(kSize).substr(8, 25);
  for (const std::string& bytes :
       {damaged, whole + "x", whole.substr(0, whole.size() - 12), whole.substr(0, 100),
        png(kSize, header), "\x89PNG\r\n\x1a\n" + header + chunk("IEND", "")}) {
    const auto refused = read(bytes);
    ASSERT_FALSE(refused) << count;
    EXPECT_EQ(refused.error().detail(), "Invalid PNG camera metadata");
  }
}

}  // namespace
}  // namespace torvane::media
