#include "presets/splat_budget.h"

#include "json/record_cases.h"

namespace torvane::presets {
namespace {

TEST(SplatBudget, Record) {
  const std::string budget =
      R"({"version":1,"coefficient":0.5,"registeredImages":2,"effectivePixels":3,)"
      R"("sparsePoints":4,"trackedPoints":5,"observations":6,"meanTrackLength":1.2,)"
      R"("requestedMaxSplats":7})";
  json::check_record<FineSplatBudget>({
      {budget, budget},
      {"[1,0.5,2,3,4,5,6,1.2,7,null,null]", budget},
      {"[1,0.5,2,3,4,5,6,1.2,7]", "invalid length 9, expected 11 elements"},
  });
}

TEST(SplatBudget, Formula) {
  EXPECT_EQ(splat_budget_formula(192000000, 50000, 200000, 0.4), 1094665u);
  EXPECT_EQ(splat_budget_formula(1200000000, 100000, 500000, 0.5), 3059683u);
  for (const auto& splats :
       {splat_budget_formula(1, 1, 1, 0.001), splat_budget_formula(0, 1, 1, 0.5),
        splat_budget_formula(1000, 0, 1, 0.5), splat_budget_formula(1000, 2, 1, 0.5),
        splat_budget_formula(1000, 1, 1, NAN), splat_budget_formula(UINT64_MAX, 9, 9, 0.5)})
    EXPECT_EQ(splats.error().detail(), "Cannot calculate Splat budget from invalid training data");
}

TEST(SplatBudget, ASavedOneMustStillHold) {
  const auto budget = [](double coefficient) {
    return splat_budget_formula(192000000, 50000, 200000, coefficient).value();
  };
  const FineSplatBudget fast = {.version = 2,
                                .coefficient = 0.2,
                                .registered_images = 100,
                                .effective_pixels = 192000000,
                                .sparse_points = 60000,
                                .tracked_points = 50000,
                                .observations = 200000,
                                .mean_track_length = 4,
                                .requested_max_splats = budget(0.2),
                                .quality = Quality::kFast,
                                .training_max_resolution = 1280};
  const auto allowed = [](const FineSplatBudget& saved, uint64_t points = 60000,
                          Quality tier = Quality::kFast, uint32_t resolution = 1280) {
    return compute_splat_budget_for_mode(saved, points, tier, resolution).has_value();
  };
  EXPECT_TRUE(allowed(fast));
  EXPECT_FALSE(allowed(fast, 60001));
  EXPECT_FALSE(allowed(fast, 60000, Quality::kBalanced));
  EXPECT_FALSE(allowed(fast, 60000, Quality::kHigh));
  EXPECT_FALSE(allowed(fast, 60000, Quality::kFast, 1279));

  const auto changed = [&](auto member, auto value) {
    FineSplatBudget saved = fast;
    saved.*member = value;
    return saved;
  };
  EXPECT_FALSE(allowed(changed(&FineSplatBudget::requested_max_splats, budget(0.2) + 1)));
  EXPECT_FALSE(allowed(changed(&FineSplatBudget::mean_track_length, 4.00000001)));
  EXPECT_FALSE(allowed(changed(&FineSplatBudget::tracked_points, 60001)));
  EXPECT_FALSE(allowed(changed(&FineSplatBudget::registered_images, 0)));

  FineSplatBudget high = fast;
  high.version = 1;
  high.coefficient = 0.5;
  high.requested_max_splats = budget(0.5);
  high.quality.reset();
  high.training_max_resolution.reset();
  EXPECT_EQ(compute_splat_budget_for_mode(high, 60000, Quality::kHigh, 3840), budget(0.5));
}

}  // namespace
}  // namespace torvane::presets
