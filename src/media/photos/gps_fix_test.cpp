#include "media/photos/gps_fix.h"

#include "json/record_cases.h"
#include "media/pictures/picture_fixtures.h"

namespace torvane::media {
namespace {

using namespace fixtures;

class GpsFixes : public testing::Test {
 protected:
  std::optional<GpsFix> read(std::string_view bytes) {
    const Path path = temporary.path() / std::to_string(++count);
    EXPECT_TRUE(platform::write_new_file(path, bytes));
    return read_gps_metadata(path);
  }
  // "latitude longitude altitude horizontalStd", or "-".
  std::string told(std::string_view segments) {
    const auto fix = read(jpeg({8, 4}, segments));
    if (!fix) return "-";
    const std::string altitude = fix->altitude ? fmt::format("{:.2f}", *fix->altitude) : "-";
    return fmt::format("{:.6f} {:.6f} {} {}", fix->latitude, fix->longitude, altitude,
                       fix->horizontal_std);
  }
  platform::TemporaryFolder temporary;
  int count = 0;
};

std::string xmp_position(std::string_view latitude, std::string_view longitude = "2,17.25E",
                         std::string_view more = "") {
  return xmp_segment(xmp(
      fmt::format("exif:GPSLatitude='{}' exif:GPSLongitude='{}' {}", latitude, longitude, more)));
}

// 48° 51.5' N, 2° 17.25' E
const std::vector<Tag> kPosition = {text_tag(1, "N"), rational_tag(2, {{48, 1}, {515, 10}, {0, 1}}),
                                    text_tag(3, "E"),
                                    rational_tag(4, {{2, 1}, {1725, 100}, {0, 1}})};

std::string exif_position(std::vector<Tag> more = {}) {
  std::vector<Tag> tags = kPosition;
  tags.insert(tags.end(), more.begin(), more.end());
  return exif_segment(exif({short_tag(0x112, 1)}, tags));
}

TEST_F(GpsFixes, ReadXmp) {
  const struct {
    std::string segments, expected;
  } cases[] = {
      {xmp_position("48,51.5N"), "48.858333 2.287500 - 10"},
      {xmp_position("48,51,30S"), "-48.858333 2.287500 - 10"},
      {xmp_position("48,103/2,0N"), "48.858333 2.287500 - 10"},
      {xmp_position("-48.5"), "-48.500000 2.287500 - 10"},
      {xmp_position("48.5S"), "-48.500000 2.287500 - 10"},
      {xmp_position("48,60,0N"), "-"},
      {xmp_position("-48.5S"), "-"},
      {xmp_position("48.5E"), "-"},
      {xmp_position("90.5"), "-"},
      {xmp_position("48,1,1,1"), "-"},
      {xmp_position("48/0"), "-"},
      {xmp_position("nan"), "-"},
      {xmp_position("1", "2", "exif:GPSAltitude='351/10' exif:GPSAltitudeRef='1'"),
       "1.000000 2.000000 -35.10 10"},
      {xmp_position("1", "2", "exif:GPSAltitude='35'"), "-"},
      {xmp_position("1", "2", "exif:GPSHPositioningError='0.01'"), "1.000000 2.000000 - 0.1"},
      {xmp_position("1", "2", "exif:GPSHPositioningError='5000'"), "1.000000 2.000000 - 1000"},
      {xmp_position("1", "2", "exif:GPSMapDatum='Tokyo'"), "-"},
      {xmp_segment(xmp("exif:GPSLatitude='1'")), "-"},
  };
  for (const auto& [segments, expected] : cases) EXPECT_EQ(told(segments), expected) << segments;
}

TEST_F(GpsFixes, ReadExif) {
  const struct {
    const char* name;
    std::string segments, expected;
  } cases[] = {
      {"position", exif_position(), "48.858333 2.287500 - 10"},
      {"above the sea", exif_position({byte_tag(5, 0), rational_tag(6, {{351, 10}})}),
       "48.858333 2.287500 35.10 10"},
      {"below the sea", exif_position({byte_tag(5, 1), rational_tag(6, {{351, 10}})}),
       "48.858333 2.287500 -35.10 10"},
      {"altitude without reference", exif_position({rational_tag(6, {{351, 10}})}), "-"},
      {"known datum", exif_position({text_tag(18, "wgs 84 ")}), "48.858333 2.287500 - 10"},
      {"other datum", exif_position({text_tag(18, "TOKYO")}), "-"},
      {"precise", exif_position({rational_tag(31, {{5, 2}})}), "48.858333 2.287500 - 2.5"},
      {"no direction", exif_segment(exif({}, {kPosition[1], kPosition[2], kPosition[3]})), "-"},
      {"denominator 0",
       exif_segment(exif({}, {kPosition[0], rational_tag(2, {{48, 0}, {5, 1}, {0, 1}}),
                              kPosition[2], kPosition[3]})),
       "-"},
      {"no GPS", exif_segment(orientation(1)), "-"},
  };
  for (const auto& [name, segments, expected] : cases) EXPECT_EQ(told(segments), expected) << name;
}

TEST_F(GpsFixes, BlocksOfOnePhotoMustAgree) {
  const std::string high = "exif:GPSAltitude='10.05' exif:GPSAltitudeRef='0'";
  const std::string exif_high = exif_position({byte_tag(5, 0), rational_tag(6, {{10, 1}})});
  EXPECT_EQ(told(exif_position() + xmp_position("48,51.5N")), "48.858333 2.287500 - 10");
  EXPECT_EQ(told(exif_high + xmp_position("48,51.5N", "2,17.25E", high)),
            "48.858333 2.287500 10.00 10");
  EXPECT_EQ(told(exif_position() + xmp_position("48.858334333333")), "-") << "1e-6 degrees apart";
  EXPECT_EQ(told(xmp_position("damaged") + exif_position()), "48.858333 2.287500 - 10");
}

TEST_F(GpsFixes, ReadPngAndWhatIsLeftOfADamagedFile) {
  const std::string block = exif({}, kPosition), whole = png({8, 4}, chunk("eXIf", block));
  EXPECT_TRUE(read(whole));
  EXPECT_TRUE(read(whole.substr(0, whole.size() - 20)));
  std::string damaged = whole;
  damaged[damaged.find("eXIf") + 4 + block.size()] ^= 1;
  EXPECT_FALSE(read(damaged)) << "the checksum is wrong";
  EXPECT_FALSE(read("no picture"));
  EXPECT_FALSE(read_gps_metadata("missing"));
}

TEST_F(GpsFixes, AFolderIsSampledFromFirstToLast) {
  std::vector<Path> paths;
  for (int i = 0; i < 20; ++i) paths.push_back(temporary.path() / fmt::format("{}.jpg", i));
  // Of 20 photos these four are passed over.
  const std::set<int> not_sampled = {4, 9, 14, 18};
  for (int i = 0; i < 20; ++i) {
    ASSERT_TRUE(platform::write_new_file(paths[i], jpeg({8, 4}, exif_position())));
    EXPECT_EQ(read_gps_metadata_parallel(paths), !not_sampled.contains(i)) << i;
    ASSERT_TRUE(platform::remove_file(paths[i]));
  }
  EXPECT_FALSE(read_gps_metadata_parallel({}));

  const Path real = *platform::real_path(temporary.path());
  EXPECT_EQ(folder_has_gps(temporary.path(), real), false);
  ASSERT_TRUE(platform::write_new_file(paths[0], jpeg({8, 4}, exif_position())));
  EXPECT_EQ(folder_has_gps(temporary.path(), real), true);
  std::filesystem::create_directory_symlink(real, real / "link");
  EXPECT_EQ(folder_has_gps(real / "link", real), true);
  EXPECT_EQ(folder_has_gps(temporary.path(), "/elsewhere"), std::nullopt);
  EXPECT_EQ(folder_has_gps("missing", "missing"), std::nullopt);
}

TEST(GpsFixRecord, HasAltitudeEvenWhenItIsUnknown) {
  json::check_record<GpsFix>(
      {{R"({"latitude":1,"longitude":2,"horizontalStd":10,"verticalStd":20})",
        R"({"latitude":1.0,"longitude":2.0,"altitude":null,"horizontalStd":10.0,"verticalStd":20.0})"}});
}

}  // namespace
}  // namespace torvane::media
