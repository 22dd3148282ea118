#include "media/photos/panorama_images.h"

#include <gtest/gtest.h>

#include "base/sha256.h"
#include "media/files_identity.h"
#include "media/panorama_sizes.h"
#include "media/pictures/picture_fixtures.h"
#include "media/pictures/picture_segments.h"
#include "media/pictures/png_codec.h"
#include "platform/files.h"

namespace torvane::media {
namespace {

using namespace fixtures;

TEST(PanoramaSizes, GoByTheTier) {
  struct Case {
    uint32_t width;
    Quality tier;
    uint32_t sfm_width, sfm_height, face_size;
  };
  for (const Case& c : std::initializer_list<Case>{{6000, Quality::kBalanced, 3072, 1536, 768},
                                                   {6000, Quality::kFast, 2048, 1024, 512},
                                                   {1998, Quality::kFast, 1996, 998, 499},
                                                   {8190, Quality::kHigh, 8190, 4095, 2047}}) {
    const FrameSizePlan plan = plan_panorama_sizes(c.width, c.tier);
    EXPECT_EQ(plan.sfm_width, c.sfm_width);
    EXPECT_EQ(plan.sfm_height, c.sfm_height);
    EXPECT_EQ(plan.face_size, c.face_size);
  }
}

class PanoramaImages : public testing::Test {
 protected:
  PanoramaImages() {
    platform::create_folders(photos).value();
    write("a.jpg", jpeg({.width = 128, .height = 64}, xmp_segment(xmp(full_panorama(128, 64)))));
    // Stored on its side.
    write("b.png", png({.width = 64, .height = 128}, chunk("eXIf", orientation(6)), '\x20'));
  }
  void write(const char* name, std::string_view bytes) {
    platform::remove_file(photos / name).value();
    platform::write_new_file(photos / name, bytes).value();
  }
  Result<PreparedPanoramas> replay(const FrameSizePlan& checkpoint) {
    const auto sequence = TRY(analyze_image_folder(photos, SequenceSizes::kAny, run.cancel));
    return prepare_panorama_images(sequence, checkpoint, target, run);
  }

  platform::TemporaryFolder folder;
  Path photos = folder.path() / "source/images";
  WorkingImages target = {.frames = folder.path() / "work/frames",
                          .colmap_images = folder.path() / "work/colmap_frames",
                          .masks = folder.path() / "work/masks"};
  process::RunContext run;
};

TEST_F(PanoramaImages, AreMadeUprightInTheirSize) {
  platform::write_new_file(folder.path() / "source/image-origins.json",
                           R"({"b.png": {"path": "/b.png", "size": 3, "modified_nanos": "4"}})")
      .value();
  const auto plan = prepare_panorama_image_folder(photos, Quality::kFast, {});
  ASSERT_TRUE(plan) << plan.error().text();
  ASSERT_EQ(plan->image_sources->size(), 2u);
  const ImageSourceMapping& second = plan->image_sources->back();
  EXPECT_EQ(second.prepared_name, "frame_0000000001.png");
  EXPECT_EQ(second.orientation, 6);
  EXPECT_EQ(second.original->path, "/b.png");
  EXPECT_FALSE(plan->image_sources->front().original);

  // What an earlier run has left goes.
  platform::create_folders(target.frames).value();
  platform::write_new_file(target.frames / "frame_0000000007.png", "old").value();
  const auto prepared = replay(*plan);
  ASSERT_TRUE(prepared) << prepared.error().text();
  EXPECT_EQ(prepared->image_count, 2u);
  EXPECT_EQ(prepared->mask_count, 0u);
  EXPECT_EQ(platform::list_folder(target.frames)->size(), 2u);
  EXPECT_EQ(platform::list_folder(target.masks)->size(), 2u);
  const auto frame = read_png(target.colmap_images / "frame_0000000001.png");
  EXPECT_EQ(frame->size, (PictureSize{.width = 128, .height = 64}));
  EXPECT_EQ(frame->channels, 4);
  EXPECT_EQ(platform::list_folder(folder.path() / "work")->size(), 3u);
}

TEST_F(PanoramaImages, PickedOneByOneAreMadeLikeThoseOfAFolder) {
  const auto picked =
      inspect_image_sequence({photos / "b.png", photos / "a.jpg"}, SequenceSizes::kAny).value();
  const auto plan = plan_panorama_images(picked, Quality::kFast, {});
  ASSERT_TRUE(plan) << plan.error().text();
  const auto prepared = prepare_panorama_images(picked, *plan, target, run);
  ASSERT_TRUE(prepared) << prepared.error().text();
  const auto records = panorama_image_records(*plan, "source", {"s_0.png", "s_1.png"}).value();
  EXPECT_EQ(records[0], (FrameOrigin{.prepared_name = "s_0.png",
                                     .batch_id = "source",
                                     .source_name = "b.png",
                                     .source_sha256 = *sha256_file(photos / "b.png"),
                                     .orientation = 6}));
  EXPECT_EQ(records[1].source_index, 1u);
  EXPECT_FALSE(panorama_image_records(*plan, "source", {"s_0.png"}));
}

TEST_F(PanoramaImages, WithTransparentPartsHaveMasks) {
  std::string row;
  for (int x = 0; x < 128; ++x) row += std::string("\x10\x20\x30", 3) + (x < 64 ? '\xFF' : '\0');
  write("b.png", png({.width = 128, .height = 64}, 8, 6, row));
  const auto prepared = replay(prepare_panorama_image_folder(photos, Quality::kFast, {}).value());
  ASSERT_TRUE(prepared) << prepared.error().text();
  EXPECT_EQ(prepared->mask_count, 2u);
  const auto mask = read_png(target.masks / "frame_0000000001.png.png");
  EXPECT_EQ(mask->samples[0], 255);
  EXPECT_EQ(mask->samples[127], 0);
}

TEST_F(PanoramaImages, ThatHaveChangedAreNotMade) {
  const auto plan = prepare_panorama_image_folder(photos, Quality::kFast, {}).value();
  const std::string before = *platform::read_file(photos / "b.png");

  write("b.png", png({.width = 64, .height = 128}, chunk("eXIf", orientation(6)), '\x21'));
  EXPECT_EQ(replay(plan).error().text(), material_changed_error().text());
  write("b.png", png({.width = 64, .height = 128}, chunk("eXIf", orientation(8)), '\x20'));
  EXPECT_EQ(replay(plan).error().text(), unsupported_panorama_folder_error().text());
  write("b.png", png({.width = 64, .height = 128},
                     chunk("eXIf", orientation(6)) + chunk("eXIf", orientation(8)), '\x20'));
  EXPECT_EQ(replay(plan).error().text(), unsupported_panorama_folder_error().text());
  write("b.png", before);
  FrameSizePlan damaged = plan;
  damaged.sfm_width = 0xFFFFFFF0;
  damaged.sfm_height = damaged.sfm_width / 2;
  EXPECT_FALSE(replay(damaged));
  EXPECT_FALSE(platform::path_exists(target.frames));

  run.cancel.cancel();
  EXPECT_TRUE(replay(plan).error().is_cancelled());
}

}  // namespace
}  // namespace torvane::media
