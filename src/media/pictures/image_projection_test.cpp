#include "media/pictures/image_projection.h"

#include <gmock/gmock.h>

#include "media/pictures/picture_fixtures.h"
#include "media/pictures/picture_segments.h"

namespace torvane::media {
namespace {

using namespace fixtures;

class ImageProjection : public testing::Test {
 protected:
  Result<ImageProjectionInfo> read(std::string_view bytes) {
    const Path path = temporary.path() / std::to_string(++count);
    EXPECT_TRUE(platform::write_new_file(path, bytes));
    return read_image_projection_info(path);
  }
  platform::TemporaryFolder temporary;
  int count = 0;
};

TEST_F(ImageProjection, KnowsStoredAndShownSize) {
  constexpr PictureSize kStored{40, 30}, kTurned{30, 40};
  for (int value = 0; value <= 9; ++value) {
    for (const std::string& bytes : {jpeg(kStored, exif_segment(orientation(value))),
                                     png(kStored, chunk("eXIf", orientation(value)))}) {
      const auto info = read(bytes);
      ASSERT_TRUE(info) << info.error().text();
      EXPECT_EQ(info->stored_size, kStored);
      EXPECT_EQ(info->exif_orientation, value >= 1 && value <= 8 ? value : 1);
      EXPECT_EQ(info->display_size(), value >= 5 && value <= 8 ? kTurned : kStored) << value;
    }
  }
}

TEST_F(ImageProjection, KnowsEveryKindOfPicture) {
  constexpr PictureSize kSize{8, 4};
  const std::string palette = chunk("PLTE", "abcdef");
  const struct {
    const char* name;
    std::string bytes;
    bool has_alpha;
  } cases[] = {
      {"grey JPEG", jpeg(kSize, {}, 1), false},
      {"CMYK JPEG", jpeg(kSize, {}, 4), false},
      {"JPEG with fill bytes", jpeg(kSize, "\xFF\xFF\xFF"), false},
      {"JPEG that lost its end", jpeg(kSize).substr(0, jpeg(kSize).size() - 5), false},
      {"1-bit PNG", png(kSize, 1, 0, "\x55"), false},
      {"16-bit PNG", png(kSize, 16, 2, std::string(48, 'x')), false},
      {"palette PNG", png(kSize, 8, 3, std::string(8, '\1'), palette), false},
      {"palette PNG with a transparent entry",
       png(kSize, 8, 3, std::string(8, '\1'), palette + chunk("tRNS", "\x10")), true},
      {"grey PNG with alpha", png(kSize, 8, 4, std::string(16, 'x')), true},
      {"16-bit PNG with alpha", png(kSize, 16, 6, std::string(64, 'x')), true},
  };
  for (const auto& [name, bytes, has_alpha] : cases) {
    const auto info = read(bytes);
    ASSERT_TRUE(info) << name << info.error().text();
    EXPECT_EQ(info->stored_size, kSize) << name;
    EXPECT_EQ(info->has_alpha, has_alpha) << name;
    EXPECT_FALSE(info->gpano_full_erp || info->unsupported_panorama_metadata) << name;
  }
}

TEST_F(ImageProjection, RefusesWhatIsNoPicture) {
  const std::string unsupported = unsupported_panorama_folder_error().detail();
  const std::string whole_jpeg = jpeg({8, 4}), whole_png = png({8, 4});
  const struct {
    std::string bytes, error;
  } cases[] = {
      {"", "unexpected end of file"},
      {"These are my notes of the day.", unsupported},
      {"GIF89a..........", unsupported},
      {"\xFF\xD8\xFF\xD9 only a frame of a file", unsupported},
      {whole_jpeg.substr(0, 10), unsupported},
      {"\xFF\xD8" + std::string(20, 'x'), unsupported},
      {"\xFF\xD8\xFF\xE0" + std::string("\0\1....", 6), unsupported},
      {"\xFF\xD8" + segment(0xC0, "\x08") + "......", unsupported},
      {whole_png.substr(0, 20), unsupported},
      {whole_png.substr(0, whole_png.size() - 12), "unexpected end of file"},
      {png({0, 4}), unsupported},
  };
  for (const auto& [bytes, error] : cases) {
    const auto info = read(bytes);
    ASSERT_FALSE(info) << bytes;
    EXPECT_EQ(info.error().detail(), error) << bytes;
  }
  EXPECT_TRUE(read_image_projection_info(temporary.path() / "missing").error().is_not_found());
  EXPECT_EQ(read_image_projection_info(temporary.path()).error().io_kind(), IoKind::kIsADirectory);
}

TEST_F(ImageProjection, BelievesOnlyCompletePanoramas) {
  constexpr PictureSize kSize{400, 200};
  const auto with = [&](const std::string& attributes) {
    return jpeg(kSize, xmp_segment(xmp(attributes)));
  };
  const std::string full = full_panorama(400, 200);
  const std::string extended =
      segment(0xE1, "http://ns.adobe.com/xmp/extension/" + std::string("\0...", 4));
  std::string elements = "<a xmlns:p='http://ns.google.com/photos/1.0/panorama/'>";
  for (const auto& [name, value] : {std::pair("CroppedAreaLeftPixels", "0"),
                                    {"CroppedAreaTopPixels", "0"},
                                    {"CroppedAreaImageWidthPixels", "400"},
                                    {"FullPanoWidthPixels", "400"},
                                    {"CroppedAreaImageHeightPixels", "200"},
                                    {"FullPanoHeightPixels", "200"},
                                    {"ProjectionType", "equi&#114;ectangular"}})
    elements += fmt::format("<p:{0}>{1}</p:{0}>", name, value);
  elements += "</a>";

  const struct {
    const char* name;
    std::string bytes;
    bool full, unsupported;
  } cases[] = {
      {"full", with(full), true, false},
      {"full, turned", jpeg(kSize, exif_segment(orientation(6)) + xmp_segment(xmp(full))), true,
       false},
      {"full, as elements", jpeg(kSize, xmp_segment(elements)), true, false},
      {"full, ended like a C string", jpeg(kSize, xmp_segment(xmp(full) + '\0')), true, false},
      {"PNG", png(kSize, xmp_chunk(xmp(full))), true, false},
      {"PNG, compressed", png(kSize, xmp_chunk(xmp(full), true)), true, false},
      {"PNG, pixels in many chunks",
       [&] {
         std::string pixels;
         for (int i = 0; i < kMaxHeaderSegments; ++i) pixels += chunk("IDAT", "");
         return png(kSize, xmp_chunk(xmp(full)) + pixels);
       }(),
       true, false},
      {"PNG, too much when inflated",
       png(kSize, xmp_chunk(xmp(full) + std::string(70'000, ' '), true)), false, false},
      {"explicit plus", with(full_panorama(400, 200, "+0")), true, false},
      {"cropped", with(full_panorama(400, 200, "10")), false, true},
      {"no number", with(full_panorama(400, 200, "0 ")), false, false},
      {"capital letter", with(full_panorama(400, 200, "0", "Equirectangular")), false, false},
      {"other projection", with(full_panorama(400, 200, "0", "cylindrical")), false, true},
      {"of another size", with(full_panorama(800, 400)), false, false},
      {"not 2:1", jpeg({400, 300}, xmp_segment(xmp(full_panorama(400, 300)))), false, false},
      {"not stitched", with(full + " GPano:Stitched='False'"), false, true},
      {"two pictures", with(full + " GPano:StereoMode='left-right'"), false, true},
      {"one picture", with(full + " GPano:StereoMode='Mono'"), true, false},
      {"also in extended XMP", jpeg(kSize, xmp_segment(xmp(full)) + extended), false, false},
      {"damaged XML", jpeg(kSize, xmp_segment(xmp(full).substr(0, xmp(full).size() - 40))), false,
       false},
      {"document type", jpeg(kSize, xmp_segment("<!DOCTYPE a [<!ENTITY b 'c'>]>" + elements)),
       false, false},
      {"two packets that disagree",
       jpeg(kSize, xmp_segment(xmp(full)) + xmp_segment(xmp("GPano:FullPanoWidthPixels='9'"))),
       false, true},
      {"too many segments",
       [&] {
         std::string restarts = xmp_segment(xmp(full));
         for (int i = 0; i < kMaxHeaderSegments; ++i) restarts += "\xFF\x01";
         return jpeg(kSize).insert(jpeg(kSize).find("\xFF\xDA"), restarts);
       }(),
       false, false},
  };
  for (const auto& [name, bytes, full_erp, unsupported] : cases) {
    const auto info = read(bytes);
    ASSERT_TRUE(info) << name << info.error().text();
    EXPECT_EQ(info->gpano_full_erp, full_erp) << name;
    EXPECT_EQ(info->unsupported_panorama_metadata, unsupported) << name;
  }
}

TEST_F(ImageProjection, ManyKeepTheirOrderAndReportTheFirstFailure) {
  std::vector<Path> paths;
  for (uint32_t i = 0; i < 50; ++i) {
    paths.push_back(temporary.path() / fmt::format("{}.png", i));
    ASSERT_TRUE(platform::write_new_file(paths.back(), png({i + 1, 1})));
  }
  const auto infos = scan_image_headers_parallel(paths);
  ASSERT_TRUE(infos);
  for (uint32_t i = 0; i < 50; ++i) EXPECT_EQ((*infos)[i].stored_size.width, i + 1);

  paths[7] = "missing 7";
  paths[30] = "missing 30";
  EXPECT_EQ(scan_image_headers_parallel(paths).error().detail(),
            "无法读取图片头 missing 7：No such file or directory");
}

}  // namespace
}  // namespace torvane::media
