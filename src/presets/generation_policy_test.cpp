#include "presets/generation_policy.h"

#include "json/record_cases.h"

namespace torvane::presets {
namespace {

TEST(GenerationPolicy, IsReadWithDefaultsAndWrittenWhole) {
  const std::string policy =
      R"({"version":7,"autoRetryEnabled":true,"frameSamplingRatio":null,"frameSamplingFps":null})";
  json::check_record<GenerationPolicy>({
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
