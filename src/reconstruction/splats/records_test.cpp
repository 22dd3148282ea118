#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "json/record_cases.h"
#include "reconstruction/splats/editing.h"
#include "reconstruction/splats/export_format.h"
#include "reconstruction/splats/identity.h"
#include "reconstruction/splats/transform.h"

namespace torvane::reconstruction {
namespace {

using json::check_record;

TEST(SplatRecords, Transform) {
  const std::string full = R"({"position":[0.0,1.0,0.5],"rotation":[0.0,90.0,0.0],"scale":1.5})";
  check_record<GaussianTransform>(
      {{R"({"scale":1.5,"p":[0,1,0.5],"rotation":[0,90,0],"model":1})", full},
       {"[[0,1,0.5],[0,90,0],1.5]", full},
       {R"({"position":[0,1],"rotation":[0,0,0],"scale":1})", "invalid length"},
       {R"({"position":[0,1,2],"p":[0,1,2],"rotation":[0,0,0],"scale":1})",
        "duplicate field `position`"},
       {R"({"position":[0,0,0],"rotation":[0,0,0]})", "missing field `scale`"}});
  check_record<Adjustment>(
      {{R"({"center":[1,2,3],"scale":0.5})", R"({"center":[1.0,2.0,3.0],"scale":0.5})"},
       {R"({"center":[1,2],"scale":0.5})", "invalid length"}});
}

TEST(SplatRecords, Editing) {
  const std::string sphere =
      R"({"kind":"sphere","center":[1.0,2.0,3.0],"radius":4.0,"inverted":false})";
  check_record<GaussianCrop>(
      {{R"({"radius":4,"center":[1,2,3],"kind":"sphere"})", sphere},
       {R"(["sphere",[1,2,3],4])", sphere},
       {R"({"kind":"box","center":[1,2,3],"size":[1,1,1],"inverted":true})",
        R"({"kind":"box","center":[1.0,2.0,3.0],"size":[1.0,1.0,1.0],"inverted":true})"},
       {R"({"kind":"box","center":[1,2,3],"radius":4})", "missing field `size`"},
       {R"({"kind":"cone"})", "unknown variant `cone`, expected one of `sphere`, `box`"}});
  check_record<GaussianEditing>(
      {{"{}", R"({"crop":null,"revision":0,"sourceSplatCount":0,"deletedCount":0,"cleanup":null})"},
       {"[" + sphere + R"(,18446744073709551615,7,3,"strong"])",
        R"({"crop":)" + sphere + R"(,"revision":18446744073709551615,)" +
            R"("sourceSplatCount":7,"deletedCount":3,"cleanup":"strong"})"}});
  check_record<GaussianEditDraft>({{R"({"baseRevision":2})", R"({"crop":null,"baseRevision":2})"},
                                   {R"({"crop":null})", "missing field `baseRevision`"},
                                   {"[null]", "invalid length 1"}});
}

TEST(SplatRecords, Identity) {
  check_record<GaussianIdentity>(
      {{R"({"sha256":"ab","splatCount":18446744073709551615,"shDegree":3})",
        R"({"sha256":"ab","splatCount":18446744073709551615,"shDegree":3})"},
       {R"({"sha256":"ab","splatCount":1})", "missing field `shDegree`"},
       {R"(["ab",1])", "invalid length 2"}});
}

TEST(SplatRecords, LimitsOfATransform) {
  const double nan = std::numeric_limits<double>::quiet_NaN();
  const auto check = [](GaussianTransform transform) {
    const auto result = validate_gaussian_transform(transform);
    return result ? "" : result.error().message_text();
  };
  EXPECT_EQ(check({.scale = 0.001}), "");
  EXPECT_EQ(check({.scale = 10000}), "");
  for (const double scale : {0.0009999, 10000.0001, 0.0, -1.0})
    EXPECT_THAT(check({.scale = scale}),
                testing::HasSubstr("Uniform Scale 必须位于 0.001–10000 之间"));
  EXPECT_THAT(check({.position = {0, nan, 0}, .scale = 0}),
              testing::HasSubstr("Transform 包含无效数值"));
}

TEST(SplatRecords, EditsAreBoundToAModel) {
  const double nan = std::numeric_limits<double>::quiet_NaN();
  const auto sphere = [](double radius) { return GaussianCrop{SphereCrop{.radius = radius}}; };
  EXPECT_TRUE(validate_gaussian_crop(sphere(1e-6)));
  EXPECT_TRUE(validate_gaussian_crop(sphere(1e12)));
  EXPECT_FALSE(validate_gaussian_crop(sphere(0)));
  EXPECT_FALSE(validate_gaussian_crop(sphere(1e13)));
  EXPECT_FALSE(validate_gaussian_crop({BoxCrop{.size = {1, nan, 1}}}));
  EXPECT_FALSE(validate_gaussian_crop({BoxCrop{.center = {nan, 0, 0}, .size = {1, 1, 1}}}));

  EXPECT_EQ(validate_gaussian_editing({.deleted_count = 5}, 5).value().source_splat_count, 5);
  EXPECT_FALSE(validate_gaussian_editing({.deleted_count = 6}, 5));
  EXPECT_FALSE(validate_gaussian_editing({.source_splat_count = 4}, 5));
  EXPECT_FALSE(validate_gaussian_editing({.crop = sphere(0)}, 5));
}

}  // namespace
}  // namespace torvane::reconstruction
