#include "media/accepted_files.h"

#include <gmock/gmock.h>

#include "platform/temporary_folder.h"

namespace torvane::media {
namespace {

using testing::ElementsAre;

TEST(ImageOrder, ComparesNumbersByValue) {
  const std::pair<std::string, std::string> less[] = {
      {"", "a"},
      {"2", "02"},
      {"img2", "img02"},
      {"img02", "img10"},
      {"a7.x", "a07.x"},
      {"图2", "图10"},
      {"a1", "a1b"},
      {"a01", "a1b"},
      // Beyond 128 bits numbers are the same, and the length decides.
      {std::string(41, '8'), std::string(42, '7')}};
  for (const auto& [a, b] : less) {
    EXPECT_EQ(compare_natural(a, b), std::strong_ordering::less) << a << " " << b;
    EXPECT_EQ(compare_natural(b, a), std::strong_ordering::greater) << a << " " << b;
  }
}

TEST(ImageOrder, IsATrueOrder) {
  std::vector<std::string> texts = {""};
  for (size_t i = 0; texts[i].size() < 4; ++i)
    for (char c : {'0', '1', '.', 'a'}) texts.push_back(texts[i] + c);
  std::ranges::sort(texts, [](auto& a, auto& b) { return compare_natural(a, b) < 0; });
  for (size_t i = 0; i < texts.size(); ++i)
    for (size_t j = i + 1; j < texts.size(); ++j)
      ASSERT_TRUE(compare_natural(texts[i], texts[j]) < 0) << texts[i] << " " << texts[j];
}

TEST(ImageListing, HasThePicturesOfAFolderInOrder) {
  const platform::TemporaryFolder temporary;
  const Path folder = temporary.path() / "100% 'Ort' 照片";
  ASSERT_TRUE(platform::create_folders(folder / "sub.png"));
  for (const char* name : {"img_10.png", "IMG_1.JPG", "img_2.jpeg", "img_02.png", "Ähre.jpg",
                           "ähre.jpg", "照片 2.jpg", "照片 10.jpg", "notes.txt", "photo.webp",
                           "png", ".jpg", "._img_10.png", "\xFF.jpg", "img_1.jpg"})
    ASSERT_TRUE(platform::write_new_file(folder / name, ""));
  std::filesystem::create_symlink(folder / "img_10.png", folder / "link.png");

  const auto images = read_dir_sorted(folder);
  ASSERT_TRUE(images);
  std::vector<std::string> names;
  for (const Path& image : *images) names.push_back(image.filename());
  EXPECT_THAT(names, ElementsAre("IMG_1.JPG", "img_1.jpg", "img_2.jpeg", "img_02.png", "img_10.png",
                                 "Ähre.jpg", "ähre.jpg", "照片 2.jpg", "照片 10.jpg", "\xFF.jpg"));

  std::filesystem::create_directory_symlink(folder, temporary.path() / "link");
  for (const Path& none :
       {temporary.path() / "missing", folder / "notes.txt", temporary.path() / "link"})
    EXPECT_EQ(read_dir_sorted(none).error().text(), "不支持的文件路径：" + none.native());
}

}  // namespace
}  // namespace torvane::media
