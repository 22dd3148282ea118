#include "media/photos/image_sequence.h"

#include <gmock/gmock.h>

#include "media/accepted_files.h"
#include "media/files_identity.h"
#include "media/pictures/picture_fixtures.h"

namespace torvane::media {
namespace {

using namespace fixtures;
using enum SequenceSizes;

class ImageSequences : public testing::Test {
 protected:
  Path add(const std::string& name, std::string_view bytes) {
    EXPECT_TRUE(platform::write_new_file(folder / name, bytes));
    return folder / name;
  }
  platform::TemporaryFolder temporary;
  const Path folder = temporary.path();
};

TEST_F(ImageSequences, AreOfOneStoredSize) {
  const Path level = add("1.jpg", jpeg({40, 30}));
  EXPECT_EQ(analyze_image_folder(folder, kSame).error().detail(),
            "图片序列文件夹中至少需要 2 张 JPG、JPEG 或 PNG 图片");

  add("2.jpg", jpeg({40, 30}, exif_segment(orientation(6))));
  const auto turned = analyze_image_folder(folder, kSame);
  ASSERT_TRUE(turned) << "the camera was held upright: " << turned.error().text();
  EXPECT_EQ(
      *json::compact_text(turned->info),
      R"({"imageCount":2,"width":40,"height":30,"hasAlpha":false,"requiresLargeSequenceConfirmation":false})");

  // Looks like the second one, but COLMAP would leave it out.
  const Path upright = add("3.jpg", jpeg({30, 40}));
  EXPECT_EQ(analyze_image_folder(folder, kSame).error().detail(),
            fmt::format("图片序列分辨率不一致：{} 为 30×40，预期 40×30", upright.native()));
  EXPECT_TRUE(analyze_image_folder(folder, kAny));
  std::filesystem::create_directory_symlink(folder, folder / "link");
  EXPECT_EQ(analyze_image_folder(folder / "link", kAny)->images.size(), 3u);

  add("4.jpg", "These are my notes of the day.");
  EXPECT_THAT(analyze_image_folder(folder, kAny).error().detail(),
              testing::StartsWith("无法读取图片头 " + (folder / "4.jpg").native() + "："));
  const CancelToken cancel;
  cancel.cancel();
  EXPECT_TRUE(inspect_image_sequence({level, level}, kAny, cancel).error().is_cancelled());
}

TEST_F(ImageSequences, NameTheFileThatWasNotCopiedToItsEnd) {
  const Path good = add("0.jpg", jpeg({40, 30}));
  const std::string photo = jpeg({40, 30}, exif_segment(jpeg({8, 8}))), picture = png({40, 30});
  const struct {
    const char* name;
    std::string bytes;
    bool whole;
  } cases[] = {
      {"a.jpg", photo, true},
      {"what a phone adds.jpg", photo + std::string(200'000, 'x'), true},
      {"cut off.jpg", photo.substr(0, photo.size() - 2), false},
      {"cut off in the metadata.jpg", photo.substr(0, 100), false},
      {"the rest is empty.jpg", photo.substr(0, photo.size() - 2) + std::string(200'000, '\0'),
       false},
      {"nothing.jpg", "", false},
      {"a.png", picture, true},
      {"cut off.png", picture.substr(0, picture.size() - 5), false},
  };
  for (const auto& [name, bytes, whole] : cases) {
    const Path file = add(name, bytes);
    const auto found = inspect_image_sequence({good, file}, kAny);
    EXPECT_EQ(found.has_value(), whole) << name;
    if (!whole) {
      EXPECT_THAT(found.error().detail(), testing::StartsWith("图片不完整"));
      EXPECT_THAT(found.error().detail(), testing::EndsWith(file.native()));
    }
  }
}

TEST_F(ImageSequences, DoWithoutFewBrokenCopiesAmongMany) {
  const std::string whole = jpeg({40, 30});
  std::vector<Path> images;
  const auto add_many = [&](int count, std::string_view bytes) {
    for (int i = 0; i < count; ++i)
      images.push_back(add(fmt::format("{}.jpg", images.size()), bytes));
  };
  const auto left_out = [&] { return leave_out_broken_copies(images)->left_out.size(); };
  add_many(1, whole.substr(0, whole.size() - 2));
  add_many(29, whole);
  EXPECT_EQ(left_out(), 0u) << "too few would remain";
  add_many(1, whole);
  EXPECT_EQ(leave_out_broken_copies(images)->left_out, std::vector{images.front()});
  EXPECT_EQ(leave_out_broken_copies(images)->images, std::vector(images.begin() + 1, images.end()));
  add_many(4, "");
  EXPECT_EQ(left_out(), 0u) << "so many are no accident";
  EXPECT_EQ(leave_out_broken_copies(images)->images, images);
}

TEST_F(ImageSequences, KnowPanoramas) {
  const auto proven = [](uint32_t width) {
    return jpeg({width, width / 2}, xmp_segment(xmp(full_panorama(width, width / 2))));
  };
  const std::string cropped = jpeg({80, 40}, xmp_segment(xmp(full_panorama(80, 40, "5"))));
  const struct {
    const char* name;
    std::vector<std::string> pictures;
    std::string expected;  // unsupported, confirmed, requires choice, supported
  } cases[] = {
      {"proven", {proven(80), proven(80)}, "-c-s"},
      {"one not proven", {proven(80), jpeg({80, 40})}, "--rs"},
      {"two sizes", {proven(80), proven(160)}, "--r-"},
      {"one cropped", {proven(80), cropped}, "u-r-"},
      {"one ordinary", {proven(80), jpeg({80, 60})}, "----"},
      {"too small to be one", {jpeg({62, 31}), jpeg({62, 31})}, "----"},
  };
  for (const auto& [name, pictures, expected] : cases) {
    std::vector<Path> paths;
    for (const std::string& picture : pictures)
      paths.push_back(add(fmt::format("{}{}.jpg", name, paths.size()), picture));
    const auto sequence = inspect_image_sequence(paths, kAny);
    ASSERT_TRUE(sequence) << name;
    const ProjectionDetection& found = sequence->projection;
    const std::string got{found.unsupported ? 'u' : '-', found.confirmed_erp ? 'c' : '-',
                          found.requires_choice ? 'r' : '-', found.supported_erp ? 's' : '-'};
    EXPECT_EQ(got, expected) << name;
  }
}

TEST_F(ImageSequences, LongOnesNeedTheUsersConsent) {
  std::vector<Path> paths(500, add("1.png", png({8, 4})));
  EXPECT_FALSE(inspect_image_sequence(paths, kSame)->info.requires_large_sequence_confirmation);
  paths.push_back(paths.front());
  EXPECT_TRUE(inspect_image_sequence(paths, kSame)->info.requires_large_sequence_confirmation);
}

TEST_F(ImageSequences, HaveAnIdentityThatFollowsEveryChange) {
  const Path first = add("1.png", png({8, 4}));
  add("2.png", png({8, 4}));
  std::set<std::string> identities;
  const auto is_new = [&] {
    return identities.insert(compute_image_folder_identity(folder).value()).second;
  };
  EXPECT_TRUE(is_new());
  EXPECT_FALSE(is_new());
  add("notes.txt", "no picture");
  EXPECT_FALSE(is_new());

  const auto time = std::filesystem::last_write_time(first);
  std::filesystem::last_write_time(first, time + std::chrono::nanoseconds(1));
  EXPECT_TRUE(is_new()) << "touched";
  add("3.png", png({8, 4}));
  EXPECT_TRUE(is_new()) << "one more";
  std::filesystem::rename(folder / "3.png", folder / "4.png");
  EXPECT_TRUE(is_new()) << "renamed";

  EXPECT_NE(*compute_files_identity("video", {first}), *compute_files_identity("images", {first}));
  EXPECT_EQ(compute_files_identity("video", {folder}).error().text(),
            "不支持的文件路径：" + folder.native());
  EXPECT_TRUE(compute_image_folder_identity("missing").error().is_not_found());
}

}  // namespace
}  // namespace torvane::media
