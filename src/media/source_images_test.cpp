#include "media/source_images.h"

#include <gmock/gmock.h>

#include "media/accepted_files.h"
#include "media/photos/image_staging.h"
#include "media/pictures/picture_fixtures.h"

namespace torvane::media {
namespace {

using testing::ElementsAre;

class SourceImages : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(platform::create_folders(photos));
    write(photos / "a.JPG", jpeg);
    write(photos / "b.png", png);
  }
  static void write(const Path& path, std::string_view bytes) {
    ASSERT_TRUE(platform::create_folders(path.parent_path()));
    ASSERT_TRUE(platform::write_new_file(path, bytes));
  }
  WorkingImages shared(std::string_view prefix) const {
    return {.frames = work / "frames",
            .colmap_images = work / "colmap_frames",
            .masks = work / "masks",
            .prefix = prefix,
            .preparation_policy = 1};
  }
  // As a run prepares a source of photos.
  Result<std::vector<std::string>> prepare(std::string_view prefix, const Path& own) {
    WorkingImages source = TRY(begin_source_images(own));
    source.preparation_policy = 1;
    const auto sequence =
        TRY(inspect_image_sequence(TRY(read_dir_sorted(photos)), SequenceSizes::kSame));
    TRY(prepare_photos(sequence, source, run));
    return share_source_images(source, shared(prefix), run.cancel);
  }
  std::vector<std::string> names(const char* of) const { return *platform::list_folder(work / of); }

  platform::TemporaryFolder temporary;
  const Path photos = temporary.path() / "photos", work = temporary.path() / "work";
  const std::string jpeg = fixtures::jpeg({8, 8});
  const std::string png = fixtures::png({8, 8}, 8, 6, std::string(32, '\x40'));
  process::RunContext run;
};

TEST_F(SourceImages, StandBesideThoseOfOtherSources) {
  std::vector<process::StepProgress> steps;
  run.progress = [&](const auto& step) { steps.push_back(step); };
  const auto first = prepare("b1_s0000_", work / "inputs/0000");
  const auto second = prepare("b1_s0001_", work / "inputs/0001");
  ASSERT_TRUE(first && second) << (first ? second : first).error().text();
  EXPECT_THAT(*second,
              ElementsAre("b1_s0001_frame_0000000000.jpg", "b1_s0001_frame_0000000001.png"));
  EXPECT_EQ(names("frames").size(), 4u);
  EXPECT_EQ(names("frames"), names("colmap_frames"));
  EXPECT_TRUE(names("inputs/0001").empty());
  for (const char* prefix : {"b1_s0000_", "b1_s0001_"})
    EXPECT_EQ(check_working_images(shared(prefix), 2, true)->mask_count, 2u);

  EXPECT_EQ(*platform::read_file(photos / "a.JPG"), jpeg);
  EXPECT_EQ(*platform::read_file(photos / "b.png"), png);
  EXPECT_EQ(steps.front().current, 1u);
  EXPECT_EQ(steps.front().total, 2u);
  EXPECT_EQ(steps.back().fraction, 1.0f);
}

TEST_F(SourceImages, ReplaceWhatAKilledAttemptHasLeft) {
  write(work / "inputs/0001/frames/frame_0000000005.jpg", "half");
  write(work / "inputs/0001/.extraction-1/frames/frame_000001.jpg", "half");
  write(work / "frames/b1_s0001_frame_0000000000.jpg", "old");
  write(work / "masks/b1_s0001_frame_0000000007.jpg.png", "old");
  write(work / "frames/b1_s0000_frame_0000000000.jpg", "another's");
  ASSERT_TRUE(prepare("b1_s0001_", work / "inputs/0001"));
  EXPECT_TRUE(check_working_images(shared("b1_s0001_"), 2, true));
  EXPECT_EQ(names("masks").size(), 2u);
  EXPECT_EQ(names("frames").size(), 3u);
  EXPECT_TRUE(names("inputs/0001").empty());
}

TEST_F(SourceImages, AreLeftAloneByACancelledPreparation) {
  ASSERT_TRUE(prepare("b1_s0001_", work / "inputs/0001"));
  run.progress = [&](const auto&) { run.cancel.cancel(); };
  EXPECT_TRUE(prepare("b1_s0001_", work / "inputs/0001").error().is_cancelled());
  EXPECT_TRUE(check_working_images(shared("b1_s0001_"), 2, true));
}

}  // namespace
}  // namespace torvane::media
