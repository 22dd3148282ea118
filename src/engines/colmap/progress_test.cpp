#include "engines/colmap/progress.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "platform/files.h"

namespace torvane::engines {
namespace {

using process::StepProgress;

TEST(ColmapProgress, CountsWhatTheEngineCounts) {
  const std::tuple<std::string_view, uint64_t, uint64_t> counts[] = {
      {"I20261231 13:22:41.194974 17551 feature_extraction.cc:270] Processed file [3/12]", 3, 12},
      {"Processing image [40/40]", 40, 40},
      {"Querying for image a [1/2].jpg [3/12]", 3, 12},
      {"Undistorting image [1/7]", 1, 7}};
  for (const auto& [line, current, total] : counts) {
    const auto progress = ColmapProgress().read(line);
    ASSERT_TRUE(progress) << line;
    EXPECT_EQ(progress->current, current) << line;
    EXPECT_EQ(progress->total, total) << line;
    EXPECT_FLOAT_EQ(progress->fraction.value(), static_cast<float>(current) / total) << line;
  }
  for (std::string_view line :
       {"Processed file [0/0]", "Processed file [11/10]", "Processed file [3-10]",
        "Processed file [3/10", "Undistorting image [0/10]", "Processing block [4/3, 1/3]", "",
        "3/4", "Name: frame_000001.jpg"})
    EXPECT_FALSE(ColmapProgress().read(line)) << line;
}

TEST(ColmapProgress, BlocksOfPicturesAreNotCounted) {
  const std::pair<std::string_view, float> fractions[] = {{"Processing block [1/1, 1/1]", 0.0F},
                                                          {"Processing block [2/3, 1/3]", 3 / 9.0F},
                                                          {"Processing block [2/3]", 1 / 3.0F}};
  for (const auto& [line, fraction] : fractions) {
    const auto progress = ColmapProgress().read(line);
    ASSERT_TRUE(progress) << line;
    EXPECT_FLOAT_EQ(progress->fraction.value(), fraction) << line;
    EXPECT_EQ(progress->unit, "") << line;
  }
}

TEST(ColmapProgress, IsNotCompleteBeforeMatchingBegins) {
  ColmapProgress progress;
  const auto indexed = progress.read("Indexing image [5/5]");
  EXPECT_EQ(indexed->current, 5);
  EXPECT_EQ(indexed->fraction, std::nullopt);
  EXPECT_FLOAT_EQ(progress.read("Processing image [1/5]")->fraction.value(), 0.2F);
}

TEST(ColmapProgress, LoopDetectionIsTheLastQuarterOfMatching) {
  ColmapProgress progress;
  for (std::string_view line :
       {"Generating sequential image pairs...", "Generating image pairs with vocabulary tree...",
        "Indexing image [8/8]"})
    (void)progress.read(line);
  const auto fraction = [&](std::string_view line) {
    return progress.read(line)->fraction.value();
  };
  EXPECT_FLOAT_EQ(fraction("Processing image [4/8]"), 0.375F);
  EXPECT_FLOAT_EQ(fraction("Processing image [8/8]"), 0.75F);
  EXPECT_FLOAT_EQ(fraction("Processing image [1/2]"), 0.875F);
  EXPECT_FLOAT_EQ(fraction("Processing image [2/2]"), 1.0F);
}

TEST(ColmapProgress, FollowsTheMapper) {
  ColmapProgress progress(200);
  const auto read = [&](std::string_view line) {
    return progress.read(line).value_or(StepProgress{.message = "nothing"});
  };
  EXPECT_FLOAT_EQ(read("Registering image #1 (num_reg_frames=50)").fraction.value(), 0.225F);
  EXPECT_FLOAT_EQ(read("Registering image #2 (num_reg_frames = 80,)").fraction.value(), 0.36F);
  // The mapper began another model.
  EXPECT_EQ(read("Registering initial image pair #2 and #4").message,
            "Registering initial image pair #2 and #4");
  const StepProgress lower = read("Registering image #3 (num_reg_frames=60)");
  EXPECT_EQ(lower.fraction, std::nullopt);
  EXPECT_EQ(lower.current, 60);
  EXPECT_EQ(lower.message, "已注册 60 张图像");
  // More than there are, and no number.
  EXPECT_FALSE(read("num_reg_frames=201").fraction);
  EXPECT_FALSE(read("num_reg_frames=12x").fraction);
  const StepProgress refined = read(" Retriangulation and GLOBAL BUNDLE ADJUSTMENT ");
  EXPECT_EQ(refined.current, 60);
  EXPECT_EQ(refined.message, "Retriangulation and GLOBAL BUNDLE ADJUSTMENT");
  EXPECT_FLOAT_EQ(read("Registering image #3 (num_reg_frames=100)").fraction.value(), 0.45F);
  // Without the number of images there is a count, but no fraction.
  EXPECT_FALSE(ColmapProgress().read("num_reg_frames=5")->fraction);
}

TEST(ColmapProgress, OfARealRunRises) {
  constexpr std::string_view kLog =
      R"(I20261231 13:22:42.543637 17589 incremental_pipeline.cc:348] Loading database
I20261231 13:22:42.546563 17589 database_cache.cc:245]  12 in 0.002s (connected 12, loaded 12)
I20261231 13:22:42.548460 17589 incremental_pipeline.cc:460] Finding good initial image pair
I20261231 13:22:42.559092 17589 incremental_pipeline.cc:484] Registering initial image pair #2 and #4
I20261231 13:22:42.559928 17589 incremental_pipeline.cc:502] Global bundle adjustment
I20261231 13:22:42.572423 17589 incremental_pipeline.cc:607] Registering image #7 (num_reg_frames=2)
I20261231 13:22:42.572451 17589 incremental_pipeline.cc:610] => Image sees 79 / 215 points
I20261231 13:22:42.580029 17589 incremental_pipeline.cc:87] Retriangulation and Global bundle adjustment
I20261231 13:22:42.655225 17589 incremental_pipeline.cc:607] Registering image #1 (num_reg_frames=11)
I20261231 13:22:42.665867 17589 incremental_pipeline.cc:793] Keeping successful reconstruction
I20261231 13:22:42.666754 17589 timer.cc:90] Elapsed time: 0.002 [minutes])";
  ColmapProgress progress(12);
  std::vector<std::string> news;
  for (std::string_view line : lines(kLog))
    if (const auto told = progress.read(line))
      news.push_back(fmt::format("{:.2f} {}", told->fraction.value_or(-1), told->message));
  EXPECT_THAT(news, testing::ElementsAre(
                        "-1.00 Loading database", "-1.00 Registering initial image pair #2 and #4",
                        "-1.00 Global bundle adjustment", "0.15 已注册 2 张图像",
                        "-1.00 Retriangulation and Global bundle adjustment",
                        "0.82 已注册 11 张图像", "-1.00 Elapsed time: 0.002 [minutes]"));
}

TEST(ColmapProgress, PassesOnWhatIsWorthShowing) {
  for (std::string_view line : {"BUNDLE adjustment report", "Elapsed time: 0.002 [minutes]",
                                "Loading database", "Failed to create any sparse model"})
    EXPECT_EQ(ColmapProgress().read(line).value().message, line);
  for (std::string_view line : {"=== Feature matching & geometric verification ===",
                                "Your current options use the maximum number of threads. Ignore "
                                "this warning, if your machine has sufficient memory."})
    EXPECT_FALSE(ColmapProgress().read(line)) << line;
  EXPECT_EQ(ColmapProgress().read("Undistorting image [3/7]")->message, "正在准备训练图片 3/7");
  const std::string wide = "Loading " + std::string(400, 'x');
  EXPECT_EQ(ColmapProgress().read(wide)->message, wide.substr(0, 360) + "…");
}

}  // namespace
}  // namespace torvane::engines
