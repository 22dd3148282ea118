#include "reconstruction/splats/transform.h"

#include <gmock/gmock.h>

#include "reconstruction/splats/test_model.h"
#include "reconstruction/splats/transform_plan.h"

namespace torvane::reconstruction {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

// The model's bytes once the placement is in them.
std::string placed(const TestModel& model, const GaussianTransform& transform) {
  std::string text = model.text();
  const auto header = parse_gaussian_ply_header(text).value();
  const auto plan = prepare_gaussian_transform(header, to_file_frame_transform(transform));
  EXPECT_TRUE(apply_gaussian_transform(plan, std::span(text).subspan(header.text.size())));
  return text;
}

std::vector<float> values(std::string_view model, std::initializer_list<std::string_view> names) {
  std::vector<float> result;
  for (std::string_view name : names) result.push_back(value_in(model, 0, name));
  return result;
}
std::vector<float> position(std::string_view model) { return values(model, {"x", "y", "z"}); }

auto near(std::vector<float> expected, float tolerance = 1e-4) {
  return Pointwise(testing::FloatNear(tolerance), std::move(expected));
}

TEST(Transform, MovesTurnsAndScalesAsTheViewerShowsIt) {
  const TestModel model = TestModel().add({{"y", 1}, {"scale_1", 0.5}});
  EXPECT_THAT(position(placed(model, {.rotation = {90, 0, 0}})), near({0, 0, -1}));
  EXPECT_THAT(values(placed(model, {.rotation = {90, 0, 0}}), {"rot_0", "rot_1", "rot_2", "rot_3"}),
              near({0.7071, -0.7071, 0, 0}));
  EXPECT_THAT(position(placed(model, {.position = {1, 2, 3}})), near({-1, -1, 3}));
  const std::string doubled = placed(model, {.scale = 2});
  EXPECT_THAT(position(doubled), near({0, 2, 0}));
  EXPECT_THAT(values(doubled, {"scale_0", "scale_1"}), near({0.693147, 1.193147}, 1e-6));
  EXPECT_THAT(to_file_frame_transform({.position = {1, 2, 3}}).position,
              ElementsAre(-0.9999999999999998, -2, 3));
}

TEST(Transform, LeavesAloneWhatItDoesNotChange) {
  std::map<std::string, float> splat = {{"z", 1}, {"rot_0", 3}, {"f_rest_3", 2}};
  const TestModel model = TestModel(45).add(splat);
  EXPECT_EQ(placed(model, {}), model.text());
  EXPECT_EQ(placed(model, {.rotation = {1e-11, 0, 0}}), model.text()) << "too small to count";
  splat["z"] = 0;
  EXPECT_EQ(placed(model, {.position = {0, 0, -1}}), TestModel(45).add(splat).text());
  // A splat without a rotation gets one.
  const std::string turned = placed(TestModel().add({{"rot_0", 0}}), {.rotation = {0, 0, 90}});
  EXPECT_THAT(values(turned, {"rot_0", "rot_1", "rot_2", "rot_3"}), ElementsAre(1, 0, 0, 0));
}

TEST(Transform, ColoursAreTurnedWithTheSplat) {
  std::map<std::string, float> splat;
  for (int i = 0; i < 15; ++i) splat[fmt::format("f_rest_{}", 15 + i)] = i + 1;  // green
  const TestModel model = TestModel(45).add(splat);
  const auto green = [&](const std::array<double, 3>& rotation) {
    const std::string text = placed(model, {.rotation = rotation});
    EXPECT_EQ(value_in(text, 0, "f_rest_0"), 0);
    std::vector<float> coefficients;
    for (int i = 15; i < 30; ++i)
      coefficients.push_back(value_in(text, 0, fmt::format("f_rest_{}", i)));
    return coefficients;
  };
  EXPECT_THAT(green({90, 0, 0}), near({-2, 1, 3, -7, -5, -9.928203, 4, -1.196152, 0.913619, -10,
                                       18.416441, -13.851222, -17.773688, -3.184912, -8.837196},
                                      1e-5));
  EXPECT_THAT(green({0, 0, 90}),
              near({3, 2, -1, -4, 7, 6, -5, -8, -15, -10, 13, 12, -11, -14, 9}, 1e-5));
}

TEST(Transform, RefusesToLeaveTheRangeOfItsNumbers) {
  for (const float x : {1e38f, std::numeric_limits<float>::quiet_NaN()}) {
    std::string text = TestModel().add({{"x", x}}).text();
    const auto header = parse_gaussian_ply_header(text).value();
    const auto plan = prepare_gaussian_transform(header, to_file_frame_transform({.scale = 10000}));
    const auto applied =
        apply_gaussian_transform(plan, std::span(text).subspan(header.text.size()));
    ASSERT_FALSE(applied);
    EXPECT_EQ(applied.error().detail(),
              unsupported_ply_error("Transform 导致 position 溢出").detail());
  }
}

TEST(Transform, IsBuiltFromASimilarityOfTheFile) {
  // A quarter turn back about x.
  const Matrix3 turn = {{{1, 0, 0}, {0, 0, 1}, {0, -1, 0}}};
  const TestModel model = TestModel().add({{"y", 1}});
  EXPECT_THAT(position(placed(model, from_file_frame(turn, 2, {1, 2, 3}))), near({1, 2, 1}));

  for (const std::array<double, 3>& rotation :
       {std::array<double, 3>{10, 20, 30}, {-170, 5, 100}, {0, 90, 30}, {20, -90, 0}}) {
    const FileFrameTransform expected = to_file_frame_transform({{4, 5, 6}, rotation, 3});
    const FileFrameTransform again = to_file_frame_transform(
        from_file_frame(to_matrix(expected.rotation), expected.scale, expected.position));
    EXPECT_THAT(again.position, Pointwise(DoubleNear(1e-9), expected.position));
    const Point point{1, 2, 3};
    EXPECT_THAT(rotate_by_quaternion(again.rotation, point),
                Pointwise(DoubleNear(1e-6), rotate_by_quaternion(expected.rotation, point)));
  }
}

}  // namespace
}  // namespace torvane::reconstruction
