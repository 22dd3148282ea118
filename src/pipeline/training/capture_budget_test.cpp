#include "pipeline/training/capture_budget.h"

#include "media/pictures/png_codec.h"
#include "platform/temporary_folder.h"

namespace torvane::pipeline {
namespace {

using enum Quality;

TEST(SplatBudget, MeasuresTheTrainingImages) {
  const platform::TemporaryFolder folder;
  const Path images = folder.path() / "images";
  ASSERT_TRUE(platform::create_folders(images / "left"));
  const auto picture = [](uint8_t alpha) {
    media::Picture picture = {.size = {400, 300}, .channels = 4};
    picture.samples.assign(400 * 300 * 4, alpha);
    return media::encode_png(picture).value();
  };
  ASSERT_TRUE(platform::write_new_file(images / "1.png", picture(255)));
  ASSERT_TRUE(platform::write_new_file(images / "left/2.png", picture(255)));
  ASSERT_TRUE(platform::write_new_file(images / "empty.png", picture(0)));
  ASSERT_TRUE(platform::write_new_file(folder.path() / "outside.png", picture(255)));
  std::filesystem::create_symlink("../outside.png", images / "link.png");

  const ModelCoverage model = {.images = {{"1.png", {400, 300}}, {"left/2.png", {400, 300}}},
                               .sparse_points = 60,
                               .tracked_points = 50,
                               .observations = 200};
  const auto high = compute_splat_budget(model, images, kHigh, 1000).value();
  EXPECT_EQ(high.effective_pixels, 240000u);
  EXPECT_EQ(presets::compute_splat_budget_for_mode(high, 60, kHigh, 0), high.requested_max_splats);
  const auto fast = compute_splat_budget(model, images, kFast, 200).value();
  EXPECT_EQ(fast.effective_pixels, 60000u);
  EXPECT_EQ(presets::compute_splat_budget_for_mode(fast, 60, kFast, 200),
            fast.requested_max_splats);

  const auto refused = [&](const ModelCoverage::Image& image, uint32_t resolution = 200) {
    ModelCoverage other = model;
    other.images = {image};
    const auto budget = compute_splat_budget(other, images, kFast, resolution);
    return !budget &&
           budget.error().detail() == "Cannot calculate Splat budget from invalid training data";
  };
  EXPECT_FALSE(refused({"1.png", {400, 300}}));
  EXPECT_TRUE(refused({"1.png", {300, 400}}));
  EXPECT_TRUE(refused({"1.png", {400, 300}}, 0));
  EXPECT_TRUE(refused({"empty.png", {400, 300}}));
  EXPECT_TRUE(refused({"left", {400, 300}}));
  EXPECT_TRUE(refused({"", {400, 300}}));
  EXPECT_TRUE(refused({"link.png", {400, 300}}));
  EXPECT_TRUE(refused({"../outside.png", {400, 300}}));
  EXPECT_TRUE(refused({folder.path() / "outside.png", {400, 300}}));

  ModelCoverage missing = model;
  missing.images.push_back({"3.png", {400, 300}});
  EXPECT_TRUE(compute_splat_budget(missing, images, kFast, 200).error().is_not_found());
  CancelToken cancelled;
  cancelled.cancel();
  EXPECT_TRUE(compute_splat_budget(model, images, kFast, 200, cancelled).error().is_cancelled());
}

}  // namespace
}  // namespace torvane::pipeline
