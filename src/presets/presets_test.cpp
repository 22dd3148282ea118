#include "json/record_cases.h"
#include "presets/generation_policy.h"
#include "presets/resolution_plan.h"
#include "presets/splat_budget.h"
#include "presets/training_preset.h"

namespace torvane::presets {
namespace {

using json::check_record;

TEST(PresetRecords, ReadAndWritten) {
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
  const std::string budget =
      R"({"version":1,"coefficient":0.5,"registeredImages":2,"effectivePixels":3,)"
      R"("sparsePoints":4,"trackedPoints":5,"observations":6,"meanTrackLength":1.2,)"
      R"("requestedMaxSplats":7})";
  check_record<FineSplatBudget>({
      {budget, budget},
      {"[1,0.5,2,3,4,5,6,1.2,7,null,null]", budget},
      {"[1,0.5,2,3,4,5,6,1.2,7]", "invalid length 9, expected 11 elements"},
  });
}

TEST(GenerationPolicy, IsReadWithDefaultsAndWrittenWhole) {
  const std::string policy =
      R"({"version":7,"autoRetryEnabled":true,"frameSamplingRatio":null,"frameSamplingFps":null})";
  check_record<GenerationPolicy>({
      {"{}", policy},
      {"[]", policy},
      {"[4,false,null,2]", R"({"version":4,"autoRetryEnabled":false,"frameSamplingRatio":null,)"
                           R"("frameSamplingFps":2.0})"},
      {R"({"autoRetryEnabled":null})", "invalid type"},
      {R"({"fps":1})", "unknown field `fps`"},
      {"[7,true,null,null,1]", "invalid length"},
  });
}

TEST(GenerationPolicy, Validity) {
  const auto valid = [](uint32_t version, std::optional<double> ratio, std::optional<double> fps) {
    return validate_generation_policy({version, true, ratio, fps}).has_value();
  };
  EXPECT_TRUE(valid(1, 0.001, {}));
  EXPECT_TRUE(valid(7, 1, {}));
  EXPECT_TRUE(valid(4, {}, 0.1));
  EXPECT_FALSE(valid(0, {}, {}));
  EXPECT_FALSE(valid(8, {}, {}));
  EXPECT_FALSE(valid(7, 0.0009, {}));
  EXPECT_FALSE(valid(7, 1.0001, {}));
  EXPECT_FALSE(valid(7, NAN, {}));
  EXPECT_FALSE(valid(3, {}, 2));
  EXPECT_FALSE(valid(7, {}, 0.09));
  EXPECT_FALSE(valid(7, {}, INFINITY));
  EXPECT_FALSE(valid(7, 0.5, 1));
}

}  // namespace
}  // namespace torvane::presets
