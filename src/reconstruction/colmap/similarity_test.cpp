#include "reconstruction/colmap/similarity.h"

#include <gtest/gtest.h>

#include "platform/files.h"
#include "platform/temporary_folder.h"

namespace torvane::reconstruction {
namespace {

constexpr Matrix3 kNone = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
constexpr Matrix3 kQuarterTurn = {{{0, -1, 0}, {1, 0, 0}, {0, 0, 1}}};

TEST(Similarity, IsReadFromBothFormsOfAFile) {
  const platform::TemporaryFolder folder;
  const auto read = [&](std::string_view text) {
    const Path file = folder.path() / "transform.txt";
    EXPECT_TRUE(platform::remove_file(file));
    EXPECT_TRUE(platform::write_new_file(file, text));
    return read_similarity_file(file);
  };
  EXPECT_EQ(read("1 0 0 0\n0 1 0 0\n0 0 1 0\n0 0 0 1\n"), (Similarity{.rotation = kNone}));
  const Similarity turned{.rotation = kQuarterTurn, .scale = 2, .translation = {5, 6, 7}};
  EXPECT_EQ(read("0 -2 0 5 2 0 0 6 0 0 2 7 0 0 0 1"), turned);
  EXPECT_EQ(read("2 1 0 0 0 5 6 7"),
            (Similarity{.rotation = kNone, .scale = 2, .translation = {5, 6, 7}}));

  for (const char* unusable :
       {"", "2 1 0 0 0 5 6", "2 1 0 0 0 5 6 7 8", "2 0.9 0 0 0 5 6 7", "0 1 0 0 0 5 6 7",
        "nan 1 0 0 0 5 6 7", "2 1 0 0 0 5 6 x", "1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1.0000001",
        "1 0 0 0 0 1 0 0 0 0 -1 0 0 0 0 1", "1 0 0 0 0 2 0 0 0 0 1 0 0 0 0 1"})
    EXPECT_FALSE(read(unusable)) << unusable;
  EXPECT_FALSE(read_similarity_file(folder.path() / "missing"));
}

TEST(Similarity, ComposedDoesOneAfterTheOther) {
  const Similarity first{.rotation = kQuarterTurn, .scale = 2, .translation = {1, 2, 3}};
  const Similarity second{
      .rotation = {{{-1, 0, 0}, {0, 0, -1}, {0, -1, 0}}}, .scale = 3, .translation = {7, 8, 9}};
  const Similarity both = compose_similarity(first, second);
  const Point point = {4, 5, 6};
  EXPECT_EQ(both.apply(point), second.apply(first.apply(point)));
  EXPECT_EQ(both.scale, 6);
}

}  // namespace
}  // namespace torvane::reconstruction
