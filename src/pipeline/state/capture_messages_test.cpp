#include "pipeline/state/capture_messages.h"

#include "media/pictures/picture_fixtures.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"
#include "platform/files.h"
#include "platform/temporary_folder.h"
#include "reconstruction/colmap/test_model.h"

namespace torvane::pipeline {
namespace {

TEST(SourceMessages, NameTheUsersFiles) {
  InputCheckpoint checkpoint;
  checkpoint.request.value = CaptureInputs{{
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

TEST(SourceMessages, TellWhatTheModelLacks) {
  InputCheckpoint checkpoint;
  checkpoint.request.value = CaptureInputs{{{.id = "a", .source = {VideoFile{"/home/a.mp4"}}},
                                            {.id = "b", .source = {ImageFolder{"/home/b"}}}}};
  const auto warning = [&](std::vector<CaptureAdoption> adoption) {
    checkpoint.source_adoption = std::move(adoption);
    return partial_capture_warning(checkpoint).value_or("");
  };
  const auto joined = [](const char* id, uint64_t registered, uint64_t prepared) {
    return CaptureAdoption{.source_id = id,
                           .prepared_frames = prepared,
                           .registered_frames = registered,
                           .adopted = true};
  };
  const CaptureAdoption no_a{.source_id = "a"}, no_b{.source_id = "b"};
  const std::string few = "张，部分新增画面未能找到与原场景的联系，效果可能受影响。";
  EXPECT_EQ(warning({joined("a", 1, 50)}), "");
  EXPECT_EQ(warning({no_a, no_b}),
            "部分素材未能参与生成：a.mp4、b。本次仅使用已连接到同一场景的素材。");

  checkpoint.sources = {{.id = std::string(kBaseProjectId)}};
  EXPECT_EQ(warning({joined("a", 40, 50)}), "");
  EXPECT_EQ(warning({joined("a", 39, 50)}), "补拍画面已加入 39/50 " + few);
  EXPECT_EQ(warning({joined("a", 100, 100), joined("b", 5, 10)}), "b：补拍画面已加入 5/10 " + few);
  EXPECT_EQ(warning({no_b, joined("a", 39, 50)}),
            "部分素材未能参与生成：b。本次仅使用已连接到同一场景的素材。\n"
            "补拍画面已加入 39/50 " +
                few);
}

TEST(SourceMessages, NameDamagedPhotos) {
  const platform::TemporaryFolder folder;
  for (const char* name : {"1.jpg", "2.jpg", "3.jpg"})
    ASSERT_TRUE(platform::write_new_file(folder.path() / name, name));
  const CaptureFiles photos{ImageFolder{folder.path()}};
  PreparedCapture source{.id = "a", .identity = compute_input_identity(photos).value()};
  source.originals = list_capture_files(photos).value();
  InputCheckpoint checkpoint;
  checkpoint.request.value = CaptureInputs{{{.id = "a", .source = photos}}};
  checkpoint.sources = {source};
  EXPECT_FALSE(damaged_photos_warning(checkpoint));
  checkpoint.sources[0].originals.erase(checkpoint.sources[0].originals.begin() + 1);
  EXPECT_EQ(damaged_photos_warning(checkpoint), "已损坏的图片没有使用：2.jpg");
  ASSERT_TRUE(platform::write_new_file(folder.path() / "4.jpg", "came later"));
  EXPECT_FALSE(damaged_photos_warning(checkpoint));
}

TEST(SourceMessages, NameMirroredPhotosThatDidNotJoin) {
  namespace fixtures = media::fixtures;
  const platform::TemporaryFolder folder;
  const Path model = folder.path() / "model";
  ASSERT_TRUE(write_colmap_model_binary(reconstruction::small_scene(), model));
  PreparedCapture source{.id = "a", .names = {"left 1.jpg", "b.jpg", "c.jpg"}};
  for (const int orientation : {2, 7, 6}) {
    const std::string& name = source.names[source.originals.size()];
    ASSERT_TRUE(platform::write_new_file(
        folder.path() / name,
        fixtures::jpeg({8, 8}, fixtures::exif_segment(fixtures::orientation(orientation)))));
    source.originals.push_back(fmt::format("/away/IMG_{}.jpg", orientation));
  }
  InputCheckpoint checkpoint;
  checkpoint.sources = {source};
  EXPECT_EQ(
      mirrored_photos_warning(checkpoint, folder.path(), model),
      "这些图片是镜像保存的，没有加入模型：IMG_7.jpg。请用看图程序将它们另存为新图片，然后重新"
      "生成。");
  checkpoint.sources[0].names[1] = "right.jpg";
  EXPECT_FALSE(mirrored_photos_warning(checkpoint, folder.path(), model));
}

TEST(SourceMessages, NameIncompleteVideos) {
  PreparedCapture source{
      .id = "a", .video = engines::VideoInfo{.duration = 10, .fps = 30, .total_frames = 300}};
  source.frames = media::FrameState{.bridge_source_frames = 290};
  InputCheckpoint checkpoint;
  checkpoint.request.value = CaptureInputs{{{.id = "a", .source = {VideoFile{"/b/walk.mp4"}}}}};
  checkpoint.sources = {source};
  EXPECT_FALSE(incomplete_videos_warning(checkpoint));
  checkpoint.sources[0].frames->bridge_source_frames = 150;
  EXPECT_EQ(incomplete_videos_warning(checkpoint), "不完整的视频只使用了其中已有的画面：walk.mp4");
  checkpoint.sources[0].video->duration = 5;  // the rest was cut away without writing it anew
  EXPECT_FALSE(incomplete_videos_warning(checkpoint));
}

TEST(SourceMessages, TellOfAPartThatCouldNotBeJoined) {
  const auto warning = [](BridgeBackfillStatus status, uint64_t registered) {
    return failed_bridge_warning({}, {.status = status},
                                 {.input_images = 60, .registered_images = registered});
  };
  using enum BridgeBackfillStatus;
  EXPECT_EQ(warning(kFailedRolledBack, 30),
            "只有 30/60 张图片加入了模型，视频的一部分可能缺失：补充的画面没有成功加入。");
  EXPECT_FALSE(warning(kFailedRolledBack, 29)) << "that is told in any case";
  EXPECT_FALSE(warning(kFailedRolledBack, 48)) << "enough";
  EXPECT_THAT(*warning(kNoBudget, 30), testing::EndsWith("视频没有更多画面可以补充。"));
  EXPECT_THAT(*warning(kCompleted, 30), testing::EndsWith("补充的画面还不够。"));
  EXPECT_FALSE(warning(kNotNeeded, 30));

  InputCheckpoint checkpoint;
  checkpoint.request.value = CaptureInputs{{{.id = "a", .source = {VideoFile{"/b/walk.mp4"}}}}};
  EXPECT_EQ(
      failed_bridge_warning(checkpoint, {.status = kFailedRolledBack, .missing_videos = {"a"}},
                            {.input_images = 60, .registered_images = 20}),
      "只有 20/60 张图片加入了模型，视频的一部分可能缺失：找不到 walk.mp4，无法补充画面。");
}

TEST(SourceMessages, ACaptureOfAnotherPlaceTakesNothingFromTheModel) {
  const InputCheckpoint checkpoint{
      .source_adoption = {{.source_id = "a", .prepared_frames = 60, .adopted = true},
                          {.source_id = "b", .prepared_frames = 90}}};
  const auto joined =
      registration_of_joined(checkpoint, {.input_images = 150, .registered_images = 60});
  EXPECT_EQ(joined.input_images, 60u);
  EXPECT_FALSE(low_registration_warning(joined));
  EXPECT_FALSE(
      failed_bridge_warning(checkpoint, {.status = BridgeBackfillStatus::kNoBudget}, joined));
}

}  // namespace
}  // namespace torvane::pipeline
