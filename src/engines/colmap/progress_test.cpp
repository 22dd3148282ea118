#include "engines/colmap/progress.h"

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
      {"Undistorting image [1/7]", 1, 7},
      {"Processing block [1/1, 1/1]", 0, 1},
      {"Processing block [2/3, 1/3]", 3, 9}};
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

TEST(ColmapProgress, PassesOnWhatIsWorthShowing) {
  for (std::string_view line : {"BUNDLE adjustment report", "Elapsed time: 0.002 [minutes]",
                                "Loading database", "Failed to create any sparse model"})
    EXPECT_EQ(ColmapProgress().read(line).value().message, line);
  const std::string wide = "Loading " + std::string(400, 'x');
  EXPECT_EQ(ColmapProgress().read(wide)->message, wide.substr(0, 360) + "…");
}

}  // namespace
}  // namespace torvane::engines
