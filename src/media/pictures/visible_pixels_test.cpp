#include "media/pictures/visible_pixels.h"

#include "media/pictures/picture_fixtures.h"
#include "media/pictures/png_codec.h"
#include "media/pictures/resize.h"

namespace torvane::media {
namespace {

TEST(Resize, KeepsPlainAreasAndEdges) {
  // Left half black, right half white, with 16 bits and a second channel of one value.
  Picture picture = {.size = {64, 32}, .channels = 2, .sample_bytes = 2};
  for (size_t i = 0; i < 64 * 32; ++i) {
    const uint16_t samples[] = {uint16_t(i % 64 < 32 ? 0 : 65535), 1000};
    const auto* bytes = reinterpret_cast<const uint8_t*>(samples);
    picture.samples.insert(picture.samples.end(), bytes, bytes + 4);
  }
  for (PictureSize size : {PictureSize{16, 8}, PictureSize{61, 100}, PictureSize{1, 1}}) {
    const Picture other = resized(picture, size).value();
    ASSERT_EQ(other.samples.size(), size_t{size.width} * size.height * 4);
    const auto* samples = reinterpret_cast<const uint16_t*>(other.samples.data());
    const size_t last = size_t{size.width} * size.height - 1;
    EXPECT_EQ(samples[2 * last + 1], 1000);
    if (size.width == 1) continue;
    EXPECT_LT(samples[0], 600);
    EXPECT_GT(samples[2 * last], 64900);
  }
}

TEST(VisiblePixels, AreCountedInTheTrainedSize) {
  const platform::TemporaryFolder folder;
  const auto file = [&](std::string_view name, std::string_view bytes) {
    EXPECT_TRUE(platform::write_new_file(folder.path() / name, bytes));
    return folder.path() / name;
  };
  const auto count = [](const Path& path, std::optional<uint32_t> edge) {
    return count_visible_pixels(path, edge).value().count;
  };
  const Path photo = file("photo", fixtures::jpeg({3000, 2000}));
  EXPECT_EQ(count(photo, {}), 6000000u);
  EXPECT_EQ(count(photo, 4000), 6000000u);
  EXPECT_EQ(count(photo, 1001), 1000u * 667u);
  const Path scaled = file("photo.JPG", fixtures::jpeg({1001, 701}));
  EXPECT_EQ(count(scaled, 100), 100u * 69u) << "decoded at an eighth, 126 x 88";
  EXPECT_EQ(count_visible_pixels(photo, 1)->stored_size, (PictureSize{3000, 2000}));

  // The right half is transparent, and one pixel of the left is nearly so.
  Picture cut_out = {.size = {40, 20}, .channels = 4, .sample_bytes = 2};
  cut_out.samples.assign(40 * 20 * 8, 255);
  const auto set_alpha = [&](size_t x, size_t y, uint16_t alpha) {
    std::memcpy(&cut_out.samples[(y * 40 + x) * 8 + 6], &alpha, 2);
  };
  for (size_t y = 0; y < 20; ++y)
    for (size_t x = 20; x < 40; ++x) set_alpha(x, y, 0);
  set_alpha(0, 0, 1);
  const Path transparent = file("transparent", encode_png(cut_out).value());
  EXPECT_EQ(count(transparent, {}), 400u);
  EXPECT_EQ(count(transparent, 40), 399u);
  EXPECT_NEAR(double(count(transparent, 20)), 100, 20);

  EXPECT_FALSE(count_visible_pixels(file("text", "no picture"), {}));
  EXPECT_FALSE(count_visible_pixels(folder.path() / "missing", {}));
}

}  // namespace
}  // namespace torvane::media
