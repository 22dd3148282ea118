#include "reconstruction/splats/deletion_bitmap.h"

#include <gmock/gmock.h>

#include "base/numbers.h"
#include "reconstruction/splats/test_model.h"

namespace torvane::reconstruction {
namespace {

using testing::StartsWith;

class DeletionBitmap : public SplatTest {
 protected:
  std::string refusal(const GaussianEditing& editing) {
    const auto bitmap = read_deletion_bitmap(folder, editing);
    return bitmap ? "" : bitmap.error().detail();
  }
  const GaussianEditing saved{.revision = 5, .source_splat_count = 9, .deleted_count = 2};
  const std::string bitmap = "\x01\x01";
};

TEST_F(DeletionBitmap, HasOneBitForEachSplat) {
  EXPECT_EQ(validate_deletion_bitmap("", 0), 0);
  EXPECT_EQ(validate_deletion_bitmap("\xFF", 8), 8);
  EXPECT_EQ(validate_deletion_bitmap(bitmap, 9), 2);
  EXPECT_EQ(validate_deletion_bitmap("\x01\x02", 9).error().detail(),
            "Gaussian 删除位图包含越界数据");
  EXPECT_EQ(validate_deletion_bitmap("", 9).error().detail(),
            "Gaussian 删除位图长度无效：期望 2 字节，实际 0 字节");
}

TEST_F(DeletionBitmap, IsKeptByRevision) {
  const Path path = write_deletion_bitmap(folder, 5, 9, bitmap).value();
  EXPECT_EQ(path, folder / "edits/deleted-5.mask");
  const std::string bytes = platform::read_file(path).value();
  std::string hex;
  for (char byte : bytes) append_hex(hex, byte);
  EXPECT_EQ(
      hex,
      "4b45534d41534b00010000000500000000000000090000000000000002000000000000000200000000000000"
      "778ee8b407232f080101");
  EXPECT_EQ(read_deletion_bitmap(folder, saved), bitmap);

  EXPECT_FALSE(write_deletion_bitmap(folder, 5, 8, bitmap));
  EXPECT_EQ(read_deletion_bitmap(folder, saved), bitmap) << "a refused bitmap replaces nothing";
  ASSERT_TRUE(write_deletion_bitmap(folder, 4, 9, bitmap));
  ASSERT_TRUE(write_deletion_bitmap(folder, 5, 9, std::string(2, '\0')));
  write("edits/.deleted-x.mask.tmp", "");
  prune_deletion_bitmaps(folder, 5);
  EXPECT_THAT(platform::list_folder(folder / "edits").value(),
              testing::ElementsAre(".deleted-x.mask.tmp", "deleted-5.mask"));

  EXPECT_TRUE(remove_deletion_bitmaps(folder));
  EXPECT_TRUE(remove_deletion_bitmaps(folder));
  EXPECT_EQ(read_deletion_bitmap(folder, {.source_splat_count = 9}), std::string(2, '\0'));
  EXPECT_EQ(refusal({.source_splat_count = 9, .deleted_count = 3}),
            "Gaussian 编辑状态缺少删除位图修订号");
  EXPECT_THAT(refusal(saved), StartsWith("无法读取 Gaussian 编辑位图 " + path.native() + "："));
}

TEST_F(DeletionBitmap, DamageIsFound) {
  const Path path = write_deletion_bitmap(folder, 5, 9, bitmap).value();
  const std::string good = platform::read_file(path).value();
  const auto changed = [&](size_t place, char byte) {
    std::string text = good;
    text[place] = byte;
    return text;
  };
  const std::pair<std::string, std::string> cases[] = {
      {good.substr(0, 43), "Gaussian 编辑位图 header 损坏："},
      {good.substr(0, 51), "Gaussian 编辑位图校验字段损坏："},
      {good.substr(0, 53), "Gaussian 编辑位图内容损坏："},
      {good + "x", "Gaussian 编辑位图包含多余数据"},
      {changed(0, 'x'), "Gaussian 编辑位图标识无效"},
      {changed(8, 2), "Gaussian 编辑位图元数据不匹配"},
      {changed(12, 4), "Gaussian 编辑位图元数据不匹配"},
      {changed(36, 1), "Gaussian 编辑位图元数据不匹配"},
      {changed(53, 2), "Gaussian 编辑位图校验失败"},
  };
  for (const auto& [text, reason] : cases) {
    write("edits/deleted-5.mask", text);
    EXPECT_THAT(refusal(saved), StartsWith(reason));
  }

  // A model of 2^60 splats, as a crafted project has it.
  std::string huge = changed(20, 0);
  huge[27] = 0x10;
  huge[36] = 0;
  huge[43] = 2;
  write("edits/deleted-5.mask", huge);
  EXPECT_THAT(refusal({.revision = 5, .source_splat_count = uint64_t{1} << 60, .deleted_count = 2}),
              StartsWith("Gaussian 编辑位图内容损坏："));
}

}  // namespace
}  // namespace torvane::reconstruction
