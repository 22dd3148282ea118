#include "media/photos/image_staging.h"

#include <gmock/gmock.h>
#include <sys/wait.h>

#include <csignal>

#include "media/accepted_files.h"
#include "media/pictures/picture_fixtures.h"
#include "media/pictures/png_codec.h"
#include "media/pictures/transparency.h"

namespace torvane::media {
namespace {

using namespace std::chrono_literals;

using namespace fixtures;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr PictureSize kSize{16, 12};

std::string half_transparent(std::string_view chunks = {}) {
  return png(kSize, 8, 6, std::string(32, '\x80') + std::string(32, '\xFF'), chunks);
}

class ImageStaging : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(platform::create_folders(photos));
    for (int i = 1; i < 10; ++i) add(fmt::format("{}.jpg", i), jpeg(kSize));
  }
  void add(const std::string& name, std::string_view bytes) {
    ASSERT_TRUE(platform::write_new_file(photos / name, bytes));
  }
  ImageSequence inspected() const {
    auto sequence = inspect_image_sequence(*read_dir_sorted(photos), SequenceSizes::kSame);
    EXPECT_TRUE(sequence) << sequence.error().text();
    return *std::move(sequence);
  }
  static std::map<std::string, std::string> contents(const Path& folder) {
    std::map<std::string, std::string> contents;
    const auto names = platform::list_folder(folder);
    for (const std::string& name : *names) contents[name] = *platform::read_file(folder / name);
    return contents;
  }

  platform::TemporaryFolder temporary;
  const Path photos = temporary.path() / "100% '照片' %06d";
  const Path work = temporary.path() / "work";
  const WorkingImages older{
      .frames = work / "frames", .colmap_images = work / "colmap", .masks = work / "masks"};
  const WorkingImages current = [&] {
    WorkingImages target = older;
    target.preparation_policy = 1;
    return target;
  }();
};

TEST_F(ImageStaging, OrdinaryPhotosGetSecondNamesAndNoMasks) {
  std::vector<StagingProgress> events;
  const auto verified = stage_image_sequence(inspected(), current,
                                             [&](const auto& event) { events.push_back(event); });
  ASSERT_TRUE(verified) << verified.error().text();
  EXPECT_EQ(verified->image_count, 9);
  EXPECT_EQ(verified->mask_count, 0);
  EXPECT_FALSE(verified->masks_expected || platform::path_exists(current.masks));
  EXPECT_TRUE(platform::file_status(current.colmap_images / "frame_000009.jpg")
                  ->same_file(*platform::file_status(photos / "9.jpg")));
  EXPECT_FLOAT_EQ(events[8].fraction, 0.9);
  EXPECT_EQ(events.back().phase, StagingProgress::Phase::kVerifying);
  EXPECT_EQ(events.back().fraction, 1);
}

TEST_F(ImageStaging, NeverChangesAPhoto) {
  const std::string metadata =
      chunk("eXIf", orientation(1)) + chunk("tEXt", "a\0b") + xmp_chunk("<a/>");
  add("10.png", half_transparent(metadata));
  const auto originals = contents(photos);
  // The second staging finds the links that the first has left.
  for (const WorkingImages& target : {older, current, older, current}) {
    const auto verified = stage_image_sequence(inspected(), target);
    ASSERT_TRUE(verified) << verified.error().text();
    EXPECT_EQ(verified->mask_count, 10);
    EXPECT_EQ(contents(photos), originals);
    EXPECT_EQ(contents(target.frames).size(), 10);
    EXPECT_EQ(contents(target.masks).size(), 10);
  }

  const Path flat = current.colmap_images / "frame_000010.png";
  const Picture colmap_image = *read_png(flat);
  EXPECT_EQ(colmap_image.channels, 3);
  EXPECT_EQ(colmap_image.samples[0], 0x40) << "half of 0x80";
  EXPECT_EQ(colmap_image.samples[24], 0xFF);
  const std::string bytes = *platform::read_file(flat);
  EXPECT_THAT(bytes, HasSubstr(chunk("eXIf", orientation(1)) + xmp_chunk("<a/>")));
  EXPECT_THAT(bytes, Not(HasSubstr("tEXt")));

  Picture mask = *read_png(current.masks / "frame_000010.png.png");
  EXPECT_EQ(mask.samples[7], 255) << "half opaque";
  EXPECT_EQ(*read_png(current.masks / "frame_000001.jpg.png"), opaque_mask(kSize));
}

// COLMAP wants masks for all photos or for none.
TEST_F(ImageStaging, AlphaWithoutTransparencyNeedsNoMasks) {
  add("10.png", png(kSize, 16, 6, std::string(128, '\xFF')));
  for (const WorkingImages& target : {older, current}) {
    const auto verified = stage_image_sequence(inspected(), target);
    ASSERT_TRUE(verified) << verified.error().text();
    EXPECT_FALSE(verified->masks_expected);
    EXPECT_EQ(contents(target.masks).size(), target.preparation_policy ? 10 : 0);
  }
  EXPECT_EQ(read_png(current.colmap_images / "frame_000010.png")->sample_bytes, 2);
}

TEST_F(ImageStaging, PrintedPhotosBecomeColoured) {
  add("10.jpg", jpeg(kSize, exif_segment(orientation(6)), 4));
  const auto originals = contents(photos);
  ASSERT_TRUE(stage_image_sequence(inspected(), current));
  EXPECT_EQ(contents(photos), originals);
  for (const Path& made : {current.frames, current.colmap_images}) {
    const auto image = read_image_projection_info(made / "frame_000010.jpg");
    ASSERT_TRUE(image) << image.error().text();
    EXPECT_FALSE(image->has_inks);
    EXPECT_EQ(image->exif_orientation, 6);
  }
}

// Their headers are whole.
TEST_F(ImageStaging, FewDamagedPhotosAreLeftOut) {
  const std::string whole = jpeg({600, 400});
  const std::string damaged = whole.substr(0, whole.size() / 2) + "\xFF\xD9";
  add("20.jpg", damaged);
  add("21.png", png(kSize).replace(46, 3, "bad"));
  process::RunContext run;
  std::vector<std::string> told;
  run.progress = [&](const process::StepProgress& step) {
    if (step.warning) told.push_back(step.message);
  };
  const auto all = [&] {
    return inspect_image_sequence(*read_dir_sorted(photos), SequenceSizes::kAny).value();
  };
  ImageSequence few = all();
  const auto refused = leave_out_damaged_photos(few, run);
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().file(), photos / "20.jpg");
  EXPECT_EQ(few.images.size(), 11u);
  EXPECT_THAT(told, testing::IsEmpty());

  for (int i = 30; i < 60; ++i) add(fmt::format("{}.jpg", i), jpeg(kSize));
  ImageSequence many = all();
  ASSERT_TRUE(leave_out_damaged_photos(many, run));
  EXPECT_EQ(many.images.size(), 39u);
  EXPECT_EQ(many.info.image_count, 39u);
  EXPECT_THAT(told, ElementsAre(AllOf(HasSubstr("20.jpg"), HasSubstr("21.png"))));
}

// Wherever the program dies: the photos are whole, and the next try succeeds.
TEST_F(ImageStaging, SurvivesACrashAtAnyMoment) {
  add("10.png", half_transparent());
  add("11.png", half_transparent());
  const auto originals = contents(photos);
  const ImageSequence sequence = inspected();
  bool finished = false;
  for (int moment = 0; !finished; ++moment) {
    const pid_t child = fork();
    if (child == 0) {
      int events = 0;
      const auto die = [&](const auto&) {
        if (events++ == moment) ::kill(::getpid(), SIGKILL);
      };
      _exit(stage_image_sequence(sequence, current, die) ? 0 : 1);
    }
    int status = 0;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    finished = WIFEXITED(status);
    EXPECT_TRUE(finished ? WEXITSTATUS(status) == 0 : WTERMSIG(status) == SIGKILL);
    ASSERT_EQ(contents(photos), originals) << moment;
  }
  // What a write that was cut off leaves beside its place.
  ASSERT_TRUE(platform::write_new_file(current.masks / "frame_000010.png.png.partial", "half"));
  ASSERT_TRUE(stage_image_sequence(sequence, current));
  EXPECT_EQ(contents(current.masks).size(), 11);
  EXPECT_EQ(contents(photos), originals);
}

TEST_F(ImageStaging, StopsWhenCancelledOrRefused) {
  const CancelToken cancel;
  const auto cancel_at_once = [&](const auto&) { cancel.cancel(); };
  EXPECT_TRUE(
      stage_image_sequence(inspected(), current, cancel_at_once, cancel).error().is_cancelled());

  WorkingImages unknown = current;
  unknown.frames = work / "other";
  unknown.preparation_policy = 2;
  EXPECT_EQ(stage_image_sequence(inspected(), unknown).error().detail(),
            "Unsupported source image preparation policy");
  EXPECT_FALSE(platform::path_exists(unknown.frames));
}

TEST_F(ImageStaging, SavedImagesAreUsedOnlyWhenTheyAreRight) {
  add("10.png", half_transparent());
  const std::string mismatch = "Prepared image set does not match the saved image names";
  const auto cases = [&](const WorkingImages& at) {
    const Path frame = at.frames / "frame_000002.jpg",
               image = at.colmap_images / "frame_000002.jpg",
               mask = at.masks / "frame_000002.jpg.png",
               transparent = at.colmap_images / "frame_000010.png";
    const bool has_policy = at.preparation_policy.has_value();
    Picture grey = opaque_mask(kSize), narrow = opaque_mask({15, 12});
    grey.samples[5] = 254;
    struct Case {
      Path changed;
      std::optional<std::string> bytes;  // nothing: the file is missing
      std::string error;
    };
    return std::vector<Case>{
        {frame, std::nullopt,
         has_policy ? mismatch : "图片序列检查点不完整：预期 10 张，实际 9 张"},
        {frame, "", has_policy ? mismatch : "图片序列检查点不完整：预期 10 张，实际 10 张"},
        {image, std::nullopt,
         has_policy ? mismatch : "COLMAP 图片检查点不完整：预期 10 张，实际 9 张"},
        {image, jpeg(kSize) + "x", "COLMAP 图片内容与原始准备帧不一致：" + image.native()},
        {image, jpeg({12, 16}), "COLMAP 图片尺寸与原始准备帧不一致：" + image.native()},
        {transparent, png(kSize), "COLMAP 图片内容与原始准备帧不一致：" + transparent.native()},
        {mask, std::nullopt, "COLMAP Mask 缺失：" + mask.native()},
        {mask, *encode_png(grey), "COLMAP Mask 包含 0 和 255 以外的像素：" + mask.native()},
        {mask, *encode_png(narrow), "COLMAP Mask 尺寸与原始准备帧不一致：" + mask.native()},
        {mask, png(kSize), "COLMAP Mask 必须是 8 位灰度图：" + mask.native()},
    };
  };
  for (const WorkingImages& target : {older, current}) {
    for (const auto& [changed, bytes, error] : cases(target)) {
      ASSERT_TRUE(stage_image_sequence(inspected(), target));
      ASSERT_TRUE(platform::write_new_file(target.frames / "other.png", "is not looked at"));
      EXPECT_TRUE(check_working_images(target, 10, true));
      ASSERT_TRUE(platform::remove_file(changed));
      if (bytes) {
        ASSERT_TRUE(platform::write_new_file(changed, *bytes));
      }
      const auto result = check_working_images(target, 10, true);
      ASSERT_FALSE(result) << error;
      EXPECT_EQ(result.error().detail(), error);
      ASSERT_TRUE(platform::remove_tree(work));
    }
  }
}

// Each holds whole pictures in memory.
TEST_F(ImageStaging, FewPicturesAreDecodedAtATime) {
  constexpr PictureSize kLarge{600, 400};
  const Picture picture = {
      .size = kLarge,
      .channels = 4,
      .samples = std::vector<uint8_t>(size_t{4} * kLarge.width * kLarge.height, 0x80)};
  const std::string photo = *encode_png(picture);
  const std::string flat = *encode_png(*flattened_over_black(picture));
  const std::string mask = *encode_png(alpha_mask(picture));
  for (const Path& made : {current.frames, current.colmap_images, current.masks})
    ASSERT_TRUE(platform::create_folders(made));
  constexpr size_t kCount = 24;
  for (size_t i = 0; i < kCount; ++i) {
    const std::string name = fmt::format("frame_{:06}.png", i);
    ASSERT_TRUE(platform::write_new_file(current.frames / name, photo));
    ASSERT_TRUE(platform::write_new_file(current.colmap_images / name, flat));
    ASSERT_TRUE(platform::write_new_file(current.masks / (name + ".png"), mask));
  }
  const auto threads = [] { return platform::list_folder("/proc/self/task")->size(); };
  const size_t before = threads();
  std::atomic<bool> done = false;
  size_t most = 0;
  std::jthread watcher([&] {
    for (; !done; std::this_thread::sleep_for(1ms)) most = std::max(most, threads());
  });
  const auto verified = check_working_images(current, kCount, true);
  done = true;
  watcher.join();
  ASSERT_TRUE(verified) << verified.error().text();
  EXPECT_LE(most, before + 1 + kDecodingThreads - 1) << "the watcher and this thread's helpers";
}

TEST_F(ImageStaging, ExtractedFramesAreChecked) {
  const auto file = [&](const char* name, std::string_view bytes) {
    (void)platform::remove_file(photos / name);
    add(name, bytes);
    return photos / name;
  };
  const Path first = photos / "1.jpg", second = photos / "2.jpg", empty = file("empty", "");
  const Path small = file("small", jpeg({8, 8})),
             mask = file("mask", *encode_png(opaque_mask(kSize)));
  EXPECT_EQ(*verify_frame_files({{first, first, mask}, {second, first, {}}}), kSize);

  const std::pair<std::vector<ExtractedFrame>, std::string> cases[] = {
      {{}, "FFmpeg did not output any frames"},
      {{{empty, first, {}}}, "prepared image is empty: " + empty.native()},
      {{{first, empty, {}}}, "prepared image is empty: " + empty.native()},
      {{{first, first, empty}}, "alpha mask is empty: " + empty.native()},
      {{{first, first, {}}, {small, small, {}}}, "extracted frame dimensions are inconsistent"},
      {{{first, small, {}}}, "COLMAP 图片尺寸与原始准备帧不一致：" + small.native()},
      {{{first, first, file("grey", png(kSize))}},
       "COLMAP Mask 必须是 8 位灰度图：" + (photos / "grey").native()},
  };
  for (const auto& [frames, error] : cases)
    EXPECT_EQ(verify_frame_files(frames).error().detail(), error);
}

}  // namespace
}  // namespace torvane::media
