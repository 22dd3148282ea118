#include "presets/training_preset.h"
#include "presets/smaller_training.h"

#include "json/record_cases.h"
#include "presets/panorama_preset.h"

namespace torvane::presets {
namespace {

using json::check_record;
using enum Quality;
using Profile = BrushTrainingProfile;

TEST(TrainingPreset, Records) {
  const std::string preset = R"({"totalSteps":4294967296,"maxResolution":1600,"refineEvery":200})";
  check_record<BrushTrainingPreset>({
      {preset, preset},
      {"[4294967296,1600,200]", preset},
      {"[30000,1600]", "invalid length 2"},
      {"[1,4294967296,1]", "integer out of range"},
  });
  check_record<ResolvedBrushTrainingPreset>({
      {R"({"profile":"highEmergency","preset":)" + preset + "}",
       R"({"profile":"highEmergency","detectedTotalMemoryMb":null,"configuredMaxSplats":null,)"
       R"("preset":)" +
           preset + "}"},
      {R"({"profile":"high"})", "unknown variant `high`"},
      {R"(["fast",null,null,null])", "invalid length 4"},
  });
  check_record<PanoramaTrainingSnapshot>({
      {R"([1,"high",true,null,5,false])",
       R"({"recipeVersion":1,"quality":"high","automaticOptimization":true,)"
       R"("memoryMaxSplats":null,"initialPoints":5,"initialPointsOverride":false})"},
  });
}

TEST(ResolutionPlan, GoesByTierMemoryAndSize) {
  const struct {
    Quality tier;
    std::optional<uint64_t> memory_mib;
    uint32_t width, height;
    bool downscale;
    PlannerResolutionPlan plan;
  } cases[] = {
      {kHigh, {}, 3840, 2160, true, {1, 3840, 2160, 3200, 1920, Profile::kHighLow}},
      {kHigh, 8188, 3840, 2160, true, {1, 3840, 2160, 3200, 1920, Profile::kHighLow}},
      {kHigh, 12282, 3840, 2160, true, {1, 3840, 2160, 3200, 2560, Profile::kHighStandard}},
      {kHigh, 24564, 3840, 2160, true, {1, 3840, 2160, 3200, 3840, Profile::kHighLarge}},
      {kBalanced, {}, 1080, 1920, true, {1, 1080, 1920, 2400, 1600, Profile::kBalanced}},
      {kFast, {}, 3840, 2160, true, {1, 1280, 720, 1600, 1280, Profile::kFast}},
      {kFast, {}, 3840, 2160, false, {1, 3840, 2160, 1600, 1280, Profile::kFast}},
      {kFast, {}, 10000, 0, true, {1, 1280, 1, 1600, 1280, Profile::kFast}},
      {kFast, {}, 0, 0, true, {1, 1, 1, 1600, 1, Profile::kFast}},
  };
  for (const auto& c : cases)
    EXPECT_EQ(select_initial_brush_profile(c.tier, c.memory_mib, c.width, c.height, c.downscale),
              c.plan)
        << name_of(c.tier) << c.width;
}

TEST(TrainingPreset, OfAProfileAndOfATier) {
  const BrushDensificationPreset growth = {0.003f, 0.25f, 7500};
  EXPECT_EQ(brush_profile_preset(Profile::kBalanced, 8188, 1200),
            (ResolvedBrushTrainingPreset{
                Profile::kBalanced, 8188, 2000000, {}, {15000, 1200, 200, 2000000, growth}}));
  EXPECT_EQ(
      quality_brush_preset(kBalanced, false, {}, {}),
      (ResolvedBrushTrainingPreset{Profile::kLegacy, {}, {}, {}, {15000, 1600, 200, {}, {}}}));
  EXPECT_EQ(quality_brush_preset(kHigh, true, 12282, {}).profile, Profile::kHighStandard);
}

// Budgets as they come from one minute of video.
FineSplatBudget budget_of(Quality tier, uint64_t pixels, uint32_t resolution) {
  const double coefficient = splat_budget_coefficient(tier);
  FineSplatBudget budget = {.version = 1,
                            .coefficient = coefficient,
                            .registered_images = 240,
                            .effective_pixels = pixels,
                            .sparse_points = 150000,
                            .tracked_points = 150000,
                            .observations = 750000,
                            .mean_track_length = 5};
  budget.requested_max_splats = splat_budget_formula(pixels, 150000, 750000, coefficient).value();
  if (tier != kHigh) {
    budget.version = 2;
    budget.quality = tier;
    budget.training_max_resolution = resolution;
  }
  return budget;
}

TEST(TrainingPreset, WithASplatBudget) {
  const auto high_plan = select_initial_brush_profile(kHigh, UINT64_MAX, 3840, 2160, true);
  const auto high = budget_of(kHigh, 240ull * 3840 * 2160, 0);
  EXPECT_EQ(high.requested_max_splats, 3940796u);
  const auto small_card =
      resolve_generation_splat_budget(kHigh, 8188, high_plan, high, 150000, {}).value();
  EXPECT_EQ(small_card.profile, Profile::kHighLow);
  EXPECT_EQ(small_card.preset.max_splats, 3000000u);
  EXPECT_EQ(small_card.preset.max_resolution, 1920u);

  const auto plan = select_initial_brush_profile(kBalanced, {}, 1920, 1080, true);
  const auto balanced = budget_of(kBalanced, 180ull * 1600 * 900, 1600);
  EXPECT_EQ(balanced.requested_max_splats, 1137610u);
  const auto limit = [&](uint64_t points, std::optional<uint64_t> initial) {
    return resolve_generation_splat_budget(kBalanced, {}, plan, balanced, points, initial);
  };
  EXPECT_EQ(limit(150000, {})->preset.max_splats, 1137610u);
  EXPECT_EQ(limit(150000, 2500000)->preset.max_splats, 2500000u);
  EXPECT_EQ(limit(150000, 2500000)->configured_max_splats, 2000000u);
  EXPECT_EQ(limit(150000, 1ull << 32).error().detail(),
            "Initialization exceeds the supported Splat count range");
  EXPECT_EQ(limit(150001, {}).error().detail(),
            "Cannot calculate Splat budget from invalid training data");
  EXPECT_EQ(resolve_generation_splat_budget(kBalanced, {}, plan, {}, 9, {})->preset.max_splats,
            2000000u);
}

TEST(TrainingPreset, OfPanoramas) {
  const auto balanced = [](uint64_t memory_mib) {
    return check_initialization_within_budget(kBalanced, true, memory_mib, 1024, 9)
        ->preset.max_splats;
  };
  EXPECT_EQ(balanced(8188), 2000000u);
  EXPECT_EQ(balanced(12282), 3000000u);
  EXPECT_EQ(balanced(16376), 5000000u);
  EXPECT_EQ(balanced(UINT64_MAX), 5000000u);

  const BrushDensificationPreset growth = {0.003f, 0.25f, 5000};
  EXPECT_EQ(
      check_initialization_within_budget(kFast, true, {}, 0, 1500000),
      (ResolvedBrushTrainingPreset{Profile::kFast,
                                   {},
                                   2000000,
                                   PanoramaTrainingSnapshot{1, kFast, true, 1000000, 1500000, true},
                                   {10000, 1, 200, 1500000, growth}}));
  EXPECT_EQ(check_initialization_within_budget(kFast, false, 24564, 0, 0)->configured_max_splats,
            1000000u);
  EXPECT_FALSE(check_initialization_within_budget(kHigh, true, 24564, 1024, 10000001));

  const auto high = [](uint64_t points, uint64_t initial) {
    return check_generation_policy_limits(kHigh, 8188, 1024, points, initial);
  };
  EXPECT_EQ(high(100000, 3000000)->preset.max_splats, 4000000u);
  EXPECT_EQ(high(100000, 3000000)->panorama,
            (PanoramaTrainingSnapshot{2, kHigh, true, {}, 3000000, false}));
  EXPECT_EQ(high(100000, 50000000)->preset.max_splats, 50000000u);
  EXPECT_TRUE(high(100000, 50000000)->panorama->initial_points_override);
  for (uint64_t points : {uint64_t{0}, uint64_t{107374183}, UINT64_MAX / 2})
    EXPECT_EQ(high(points, 1).error().detail(),
              "COLMAP sparse point budget exceeds the supported Splat count range");
  EXPECT_EQ(high(1, 1ull << 32).error().detail(),
            "Initialization exceeds the supported Splat count range");
}

TEST(TrainingPreset, AfterRunningOutOfMemory) {
  const auto retry = [](Profile profile, std::optional<uint64_t> last, uint64_t initial = 0) {
    return oom_retry_preset(brush_profile_preset(profile, 8188, 1800), last, initial);
  };
  EXPECT_EQ(retry(Profile::kHighLarge, 8000000)->profile, Profile::kHighStandard);
  EXPECT_EQ(retry(Profile::kHighLarge, 8000000)->preset.max_splats, 5000000u);
  EXPECT_EQ(retry(Profile::kHighLarge, 8000000)->preset.max_resolution, 1800u);
  EXPECT_EQ(retry(Profile::kHighLow, 900000)->profile, Profile::kHighEmergency);
  EXPECT_EQ(retry(Profile::kHighLow, 900000)->preset.max_splats, 720000u);
  EXPECT_EQ(retry(Profile::kHighLow, UINT64_MAX)->preset.max_splats, 1000000u);
  EXPECT_EQ(retry(Profile::kHighLow, 900000, 900000)->preset.max_splats, 900000u);
  EXPECT_EQ(retry(Profile::kHighLow, 2000000, 1000001), std::nullopt);
  EXPECT_EQ(retry(Profile::kFast, {}), std::nullopt);
  EXPECT_EQ(retry(Profile::kHighEmergency, {}), std::nullopt);

  ResolvedBrushTrainingPreset small = brush_profile_preset(Profile::kHighLarge, 8188, 1800);
  small.preset.max_splats = 600000;
  EXPECT_EQ(oom_retry_preset(small, {}, 0)->preset.max_splats, 600000u)
      << "never more than the training that failed";

  const auto panorama = check_initialization_within_budget(kHigh, true, 24564, 4096, 9).value();
  const auto smaller = oom_retry_preset(panorama, {}, 9).value();
  EXPECT_EQ(smaller.panorama, panorama.panorama);
  EXPECT_EQ(smaller.preset, (BrushTrainingPreset{30000, 2560, 200, 5000000, {}}));
}

}  // namespace
}  // namespace torvane::presets
