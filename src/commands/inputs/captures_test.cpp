#include "commands/inputs/captures.h"

#include <gmock/gmock.h>

#include "commands/test_program.h"
#include "media/pictures/picture_fixtures.h"
#include "platform/files.h"

namespace torvane::commands {
namespace {

using testing::HasSubstr;
using testing::Not;

class Captures : public testing::Test {
 protected:
  Captures() {
    EXPECT_TRUE(platform::create_folders(photos));
    for (const char* name : {"1.jpg", "2.jpg"})
      EXPECT_TRUE(platform::write_new_file(photos / name, media::fixtures::jpeg({64, 48})));
  }
  static std::string folder(std::string_view id, const Path& path) {
    return fmt::format(R"({{"id":"{}","source":{{"kind":"imageFolder","path":"{}"}}}})", id,
                       path.native());
  }
  std::string inspect(const std::string& items, bool is_added = false) {
    return program
        .call(
            "inspect_material_inputs",
            fmt::format(
                R"({{"quality":"fast","isAdded":{},"inputs":{{"mode":"materials","items":[{}]}}}})",
                is_added, items))
        .body;
  }

  TestProgram program;
  const Path photos = program.folder.path() / "photos", gone = program.folder.path() / "gone";
};

TEST_F(Captures, ComeWithTheQuestionsThatTheyRaise) {
  const std::string capture = folder("a", photos);
  EXPECT_THAT(inspect(capture), HasSubstr(R"("questions":{"a":[{"key":"small_images")"));
  EXPECT_THAT(inspect(capture, true), HasSubstr(R"("questions":{"a":[{"key":"camera_relation")"));
}

TEST_F(Captures, OfAPhoneAreCalledByTheirTitle) {
  EXPECT_THAT(inspect(folder("a", photos)), HasSubstr(R"("titles":{})"));
  ASSERT_TRUE(platform::write_new_file(photos / ".torvane-session.json", R"({"title":"Teapot"})"));
  EXPECT_THAT(inspect(folder("a", photos)), HasSubstr(R"("titles":{"a":"Teapot"})"));
}

TEST_F(Captures, PromiseTrueScaleOnlyWithEnoughPlaces) {
  const struct {
    const char* what;
    int photos;
    double metres;  // between them
    bool tells_scale;
  } cases[] = {{"one", 1, 20, false},
               {"four", 4, 20, false},
               {"in a room", 8, 0.2, false},
               {"round a house", 8, 20, true}};
  for (const auto& c : cases) {
    const Path photos = program.folder.path() / c.what;
    ASSERT_TRUE(platform::create_folders(photos));
    for (int i = 0; i < 8; ++i) {
      const std::string place = fmt::format(
          "exif:GPSLatitude='{:.9f}' exif:GPSLongitude='{:.9f}' exif:GPSAltitude='100' "
          "exif:GPSAltitudeRef='0'",
          48 + i / 3 * c.metres / 111'192.7, 11 + i % 3 * c.metres / 74'625.2);
      const std::string xmp = media::fixtures::xmp(i < c.photos ? place : "");
      ASSERT_TRUE(platform::write_new_file(
          photos / fmt::format("{}.jpg", i),
          media::fixtures::jpeg({8, 4}, media::fixtures::xmp_segment(xmp))));
    }
    const auto question = fmt::format(R"({{"identity":"","item":{}}})", folder("a", photos));
    EXPECT_EQ(program.call("detect_material_gps", question).body, c.tells_scale ? "true" : "false")
        << c.what;
  }
}

TEST_F(Captures, ThatHaveVanishedLeaveTheOthersUsable) {
  const std::string both = inspect(folder("a", photos) + "," + folder("b", gone));
  EXPECT_THAT(both, HasSubstr(R"("materials":[{"id":"a")"));
  EXPECT_THAT(both, HasSubstr(R"("errors":{"b":")"));
  EXPECT_THAT(inspect(folder("b", gone)), HasSubstr(R"("errors":{"b":")")) << "when all are gone";

  EXPECT_THAT(inspect(""), HasSubstr("请输入视频文件或图片文件夹"));
  EXPECT_THAT(inspect(folder("a", photos) + "," + folder("b", photos)),
              HasSubstr("素材存在重复输入，请移除重复项。"));
}

TEST_F(Captures, ThatCannotBeUsedAreNamed) {
  const Path lonely = program.folder.path() / "lonely", broken = photos / "3.jpg";
  ASSERT_TRUE(platform::create_folders(lonely));
  EXPECT_THAT(inspect(folder("a", lonely)), HasSubstr(R"("file":")" + lonely.native()));
  ASSERT_TRUE(platform::write_new_file(broken, "not a picture"));
  EXPECT_THAT(inspect(folder("a", photos)),
              HasSubstr(fmt::format(R"("file":"{}","advice":"请重新复制)", broken.native())));
}

}  // namespace
}  // namespace torvane::commands
