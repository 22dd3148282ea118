#include "media/photos/png_focal_length.h"

#include <gtest/gtest.h>

#include "base/sha256.h"
#include "media/pictures/picture_fixtures.h"

namespace torvane::media {
namespace {

using namespace fixtures;

constexpr PictureSize kSize{.width = 40, .height = 30};
constexpr const char* kCamera =
    "exif:FocalLength='4' exif:FocalPlaneXResolution='2540/2' exif:FocalPlaneResolutionUnit='2' ";
constexpr const char* kWidthAndHeight = "exif:PixelXDimension='40' exif:PixelYDimension='30' ";

std::string told(const std::string& attributes) { return xmp_chunk(xmp(attributes)); }

TEST(PngFocalLength, IsReadWhereThePictureSpeaksPlainly) {
  const std::string camera = kCamera, size = kWidthAndHeight, all = camera + size;
  const auto with = [&](std::string_view from, std::string_view to) {
    std::string text = all;
    return told(text.replace(text.find(from), from.size(), to));
  };
  const auto text = [](const char* type, std::string keyword) {
    return chunk(type, keyword + std::string("\0abc", 4));
  };
  struct Case {
    const char* what;
    std::string chunks;
    double pixels;  // 0: nothing is read
  };
  const Case cases[] = {
      {"inches", told(all), 200},
      {"compressed", xmp_chunk(xmp(all), true), 200},
      {"fractions", with("'4'", "'425/100'"), 212.5},
      {"centimetres", with("Unit='2'", "Unit='3'"), 508},
      {"micrometres",
       told("exif:FocalLength='4' exif:FocalPlaneXResolution='5/100' "
            "exif:FocalPlaneResolutionUnit='5' " +
            size),
       200},
      {"an upright picture", told(all + "tiff:Orientation='1'"), 200},
      {"the size in TIFF's words", told(camera + "tiff:ImageWidth='40' tiff:ImageLength='30'"),
       200},
      {"other texts", text("tEXt", "Comment") + told(all), 200},
      {"no metadata", "", 0},
      {"no size", told(camera), 0},
      {"half a size", told(all + "tiff:ImageWidth='40'"), 0},
      {"another size", with("'30'", "'31'"), 0},
      {"a turned picture", told(all + "tiff:Orientation='6'"), 0},
      {"a second focal length", told(all + "exif:FocalLengthIn35mmFilm='28'"), 0},
      {"a whole resolution", with("2540/2", "2540/1"), 0},
      {"a decimal resolution", with("2540/2", "1270"), 0},
      {"a lens that doesn't exist", with("'4'", "'4000'"), 0},
      {"no unit", with("Unit='2'", "Unit='1'"), 0},
      {"a negative length", with("'4'", "'-4'"), 0},
      {"a comma", with("'4'", "'4,25'"), 0},
      {"nothing to divide by", with("'4'", "'1/0'"), 0},
      {"two packets", told(all) + told(all), 0},
      {"EXIF", told(all) + chunk("eXIf", orientation(1)), 0},
      {"EXIF as text", told(all) + text("zTXt", "Raw profile type exif"), 0},
      {"a focal text", told(all) + text("tEXt", "My FOCAL length"), 0},
      {"an orientation text", told(all) + text("tEXt", "orientation"), 0},
      {"a packet of another type", chunk("tEXt", std::string("XML:com.adobe.xmp\0", 18) + xmp(all)),
       0},
  };
  const platform::TemporaryFolder folder;
  const Path file = folder.path() / "a.PNG";
  const auto read = [&](std::string_view bytes) {
    platform::remove_file(file).value();
    platform::write_new_file(file, bytes).value();
    const auto record = read_png_focal_length("x/a.png", file);
    return record ? record->checkpoint.camera_params : std::vector<double>{0};
  };
  for (const auto& [what, chunks, pixels] : cases)
    EXPECT_NEAR(read(png(kSize, chunks))[0], pixels, 1e-9 * pixels) << what;

  std::string bytes = png(kSize, told(all));
  EXPECT_EQ(read(bytes + "x")[0], 0);
  // The packet after the pixels.
  EXPECT_EQ(read(png(kSize).insert(png(kSize).size() - 12, told(all)))[0], 0);
  bytes[bytes.find("FocalLength='4'") + 13] = '5';
  EXPECT_EQ(read(bytes)[0], 0) << "damaged";

  EXPECT_EQ(read(png(kSize, told(all))), (std::vector<double>{200, 20, 15, 0}));
  const auto record = read_png_focal_length("x/a.png", file);
  EXPECT_EQ(record->checkpoint.image_name, "x/a.png");
  EXPECT_EQ(record->checkpoint.sha256, *sha256_file(file));
  EXPECT_EQ(record->raw_x_resolution, "2540/2");
  platform::rename_replacing(file, folder.path() / "a.jpg").value();
  EXPECT_FALSE(read_png_focal_length("a", folder.path() / "a.jpg"));
}

TEST(PngFocalLength, OfAWorkingImageIsThatOfItsFrame) {
  const platform::TemporaryFolder folder;
  const WorkingImages images{.frames = folder.path() / "frames",
                             .colmap_images = folder.path() / "colmap",
                             .masks = folder.path() / "masks"};
  for (const Path* path : {&images.frames, &images.colmap_images})
    platform::create_folders(*path).value();
  platform::write_new_file(images.frames / "a.png",
                           png(kSize, told(std::string(kCamera) + kWidthAndHeight)))
      .value();
  EXPECT_FALSE(read_working_image_focal_length("a.png", images));
  platform::link_or_copy_new(images.frames / "a.png", images.colmap_images / "a.png").value();
  const auto record = read_working_image_focal_length("a.png", images);
  ASSERT_TRUE(record);
  EXPECT_EQ(record->checkpoint.sha256, *sha256_file(images.colmap_images / "a.png"));
  platform::remove_file(images.colmap_images / "a.png").value();
  platform::write_new_file(images.colmap_images / "a.png", png(kSize)).value();
  EXPECT_FALSE(read_working_image_focal_length("a.png", images));
}

}  // namespace
}  // namespace torvane::media
