#include "reconstruction/splats/cleanup.h"

#include <gmock/gmock.h>

#include "reconstruction/splats/test_model.h"

namespace torvane::reconstruction {
namespace {

constexpr CleanupStrength kStrengths[] = {CleanupStrength::kLight, CleanupStrength::kNormal,
                                          CleanupStrength::kStrong};

// A block of 20 x 20 x 20 splats, and one more.
std::vector<CleanupSample> block_and(CleanupSample last) {
  std::vector<CleanupSample> samples;
  for (int i = 0; i < 8000; ++i)
    samples.push_back({float(i % 20), float(i / 20 % 20), float(i / 400), 0.9, 0.1});
  samples.push_back(last);
  return samples;
}

// How many splats each strength deletes.
std::vector<uint64_t> deleted(const std::vector<CleanupSample>& samples) {
  std::vector<uint64_t> counts;
  for (CleanupStrength strength : kStrengths) {
    const CleanupMask mask = clean_up_gaussian_background(samples, strength).value();
    EXPECT_EQ(mask.splat_count, samples.size());
    EXPECT_EQ(mask.bitmap.size(), (samples.size() + 7) / 8);
    counts.push_back(mask.deleted_count);
  }
  return counts;
}

TEST(Cleanup, RemovesOnlyWhatStandsOut) {
  const float nan = std::numeric_limits<float>::quiet_NaN();
  const std::pair<CleanupSample, std::vector<uint64_t>> cases[] = {
      {{21, 10, 10, 0.9, 0.1}, {0, 0, 0}},      {{22, 10, 10, 0.9, 0.1}, {1, 1, 1}},
      {{1e30, 10, -1e30, 0.9, 0.1}, {1, 1, 1}}, {{10, 10, 10, 0.9, 3}, {0, 1, 1}},
      {{10, 10, 10, 0.9, 1.5}, {0, 0, 1}},      {{10, 10, 10, 0.05, 0.1}, {0, 0, 1}},
      {{10, 10, 10, 0.01, 0.1}, {1, 1, 1}},     {{10, nan, 10, 0.9, 0.1}, {1, 1, 1}},
  };
  for (const auto& [last, expected] : cases) {
    SCOPED_TRACE(fmt::format("{} {} {}", last.x, last.opacity, last.scale));
    const auto samples = block_and(last);
    EXPECT_EQ(deleted(samples), expected);
    const auto mask = clean_up_gaussian_background(samples, CleanupStrength::kStrong).value();
    EXPECT_EQ(mask.bitmap.back(), expected[2]) << "it is the last one";
  }
}

TEST(Cleanup, SmallAndDegenerateModels) {
  EXPECT_EQ(deleted({}), (std::vector<uint64_t>{0, 0, 0}));
  const float nan = std::numeric_limits<float>::quiet_NaN();
  EXPECT_EQ(deleted(std::vector<CleanupSample>(100, {nan, 0, 0, 1, 1})),
            (std::vector<uint64_t>{100, 100, 100}));
  EXPECT_EQ(deleted(std::vector<CleanupSample>(100, {1, 2, 3, 1, 1})),
            (std::vector<uint64_t>{0, 0, 0}));
  // Too few to tell what is far away.
  std::vector<CleanupSample> few(63, {0, 0, 0, 1, 1});
  few[5].x = 1000;
  EXPECT_EQ(deleted(few), (std::vector<uint64_t>{0, 0, 0}));
}

TEST(Cleanup, ACancelIsHeardInTheMiddleOfAPass) {
  std::vector<CleanupSample> samples;
  for (int i = 0; i < 300'000; ++i)
    samples.push_back({float(i % 67), float(i % 71), float(i % 73), 1, 1});
  const auto clean_up = [&](const CancelToken& cancel) {
    return clean_up_gaussian_background(samples, CleanupStrength::kLight, cancel);
  };
  using Clock = std::chrono::steady_clock;
  auto start = Clock::now();
  ASSERT_TRUE(clean_up({}));
  auto whole = Clock::now() - start;

  // A machine that was busier before may be done too soon; then it has a new time to beat.
  bool heard = false;
  for (int i = 0; i < 30 && !heard; ++i) {
    const CancelToken cancel;
    const std::jthread user([&cancel, moment = whole * 3 / 4] {
      cancel.wait_for(moment);
      cancel.cancel();
    });
    start = Clock::now();
    const auto mask = clean_up(cancel);
    whole = std::min(whole, Clock::now() - start);
    heard = !mask && mask.error().is_cancelled();
    cancel.cancel();
  }
  EXPECT_TRUE(heard);
}

class CleanupOfFiles : public SplatTest {};

TEST_F(CleanupOfFiles, ReadsOpacityAndSizeOfEachSplat) {
  TestModel model;
  model.add({{"x", 1}, {"y", 2}, {"z", 3}, {"scale_0", -1}, {"scale_1", std::log(2.f)}});
  model.add({{"opacity", -10}});
  const Path path = write("a.ply", model.text());
  const auto samples = read_cleanup_samples(path).value();
  ASSERT_EQ(samples.size(), 2);
  EXPECT_EQ(samples[0].z, 3);
  EXPECT_FLOAT_EQ(samples[0].opacity, 0.5);
  EXPECT_FLOAT_EQ(samples[0].scale, 2);
  const auto mask = run_background_cleanup(path, CleanupStrength::kLight).value();
  EXPECT_EQ(mask.bitmap, "\x02");
  EXPECT_EQ(mask.deleted_count, 1);
}

}  // namespace
}  // namespace torvane::reconstruction
