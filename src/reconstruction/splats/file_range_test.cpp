#include "reconstruction/splats/file_range.h"

#include <gtest/gtest.h>

#include "platform/temporary_folder.h"

namespace torvane::reconstruction {
namespace {

TEST(FileRange, IsReadFromTheExpectedFileOnly) {
  const platform::TemporaryFolder folder;
  const Path path = folder.path() / "model.ply";
  ASSERT_TRUE(platform::write_new_file(path, "0123456789"));
  const auto modified = platform::file_status(path)->modified.time_since_epoch();
  const uint64_t now = std::chrono::floor<std::chrono::milliseconds>(modified).count();
  EXPECT_EQ(read_file_range(path, 2, 3).value(), "234");
  EXPECT_EQ(read_file_range(path, 8, 100, platform::FileStamp{10, now}).value(), "89");
  EXPECT_EQ(read_file_range(path, 11, 1, platform::FileStamp{10, {}}).value(), "");
  for (const auto& other : {platform::FileStamp{11, now}, platform::FileStamp{10, now - 1}})
    EXPECT_EQ(read_file_range(path, 0, 1, other).error().detail(),
              "外部 Gaussian 文件在预览加载期间发生变化，请重新打开项目");

  ASSERT_TRUE(write_file_bytes(path, "ab", 3));
  ASSERT_TRUE(write_file_bytes(path, "end", 10));
  EXPECT_EQ(platform::read_file(path).value(), "012ab56789end");
  EXPECT_TRUE(write_file_bytes(folder.path() / "missing", "x").error().is_not_found());
}

}  // namespace
}  // namespace torvane::reconstruction
