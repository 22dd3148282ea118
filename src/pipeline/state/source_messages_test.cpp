#include "pipeline/state/source_messages.h"

namespace torvane::pipeline {
namespace {

TEST(SourceMessages, NameTheUsersFiles) {
  InputCheckpoint checkpoint;
  checkpoint.request.value = MaterialInputs{{
      {.id = "a", .source = {VideoFile{"/home/客厅.mp4"}}},
      {.id = "b", .source = {ImageFolder{"/home/photos/"}}},
      {.id = "c", .source = {ImageFiles{{"/x/1\xff.jpg", "/x/2.jpg"}}}},
      {.id = "d", .source = {ImageFiles{}}},
  }};
  EXPECT_EQ(source_display_name(checkpoint, "a"), "客厅.mp4");
  EXPECT_EQ(source_display_name(checkpoint, "b"), "photos");
  EXPECT_EQ(source_display_name(checkpoint, "c"), "1\uFFFD.jpg");
  EXPECT_EQ(source_display_name(checkpoint, "d"), "d");
  EXPECT_EQ(source_display_name(checkpoint, "e"), "e");

  const auto line = [&](uint64_t registered, uint64_t prepared) {
    return supplemental_source_line(
        checkpoint,
        {.source_id = "a", .prepared_frames = prepared, .registered_frames = registered});
  };
  EXPECT_EQ(line(79, 100),
            "客厅.mp4：补拍画面已加入 79/100 "
            "张，部分新增画面未能找到与原场景的联系，效果可能受影响。");
  EXPECT_EQ(line(80, 100), std::nullopt);
  EXPECT_EQ(line(0, 100), std::nullopt);
  EXPECT_EQ(line(0, 0), std::nullopt);

  checkpoint.request.value = ReconstructionInput{};
  EXPECT_EQ(source_display_name(checkpoint, "a"), "a");
}

}  // namespace
}  // namespace torvane::pipeline
