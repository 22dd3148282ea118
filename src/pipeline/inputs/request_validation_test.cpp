#include "pipeline/inputs/request_validation.h"

#include "engines/scripted_engines.h"
#include "media/pictures/picture_fixtures.h"
#include "pipeline/inputs/input_identity.h"

namespace torvane::pipeline {
namespace {

class RequestValidation : public engines::ScriptedEngines {
 protected:
  // So many photos, the first in a size of its own.
  CaptureInput photos(int count, media::PictureSize first = {40, 30}) {
    const Path photos = folder / std::to_string(++folders_);
    EXPECT_TRUE(platform::create_folders(photos));
    for (int i = 0; i < count; ++i)
      EXPECT_TRUE(platform::write_new_file(
          photos / fmt::format("{}.jpg", i),
          media::fixtures::jpeg(i == 0 ? first : media::PictureSize{40, 30})));
    return {.id = "photos", .source = {ImageFolder{photos}}};
  }
  std::string problem(const CaptureInput& capture, const InputRules& rules = {}) {
    const auto valid = validate_generation_inputs(engines, {CaptureInputs{{capture}}}, rules, run);
    return valid ? "" : valid.error().detail();
  }

  process::RunContext run;

 private:
  int folders_ = 0;
};

TEST_F(RequestValidation, FewAndManyPhotosNeedTheUsersWord) {
  const std::string ask = "CONFIRMATION_REQUIRED";
  CaptureInput few = photos(29), many = photos(101);
  EXPECT_EQ(problem(photos(30)), "");
  EXPECT_EQ(problem(photos(100)), "");
  EXPECT_EQ(problem(few), ask);
  EXPECT_EQ(problem(many), ask);
  few.confirmed_small_images = many.confirmed_image_order = true;
  EXPECT_EQ(problem(few), "");
  EXPECT_EQ(problem(many), "");
}

TEST_F(RequestValidation, PhotosMustFitTheirCameras) {
  const CaptureInput turned = photos(30, {30, 40}), other = photos(30, {40, 20});
  const auto mixed = [](const std::string& sizes) {
    return "图片序列分辨率不一致：" + sizes + "。请把每种尺寸的图片放入各自的文件夹，再一起选择。";
  };
  EXPECT_EQ(problem(turned), "");
  EXPECT_EQ(problem(turned, {.camera_grouping_policy = 1}), mixed("30×40、40×30"));
  EXPECT_EQ(problem(other), mixed("40×20、40×30"));
  EXPECT_EQ(problem(photos(30, {160, 120})),
            "图片序列分辨率不一致：40×30、160×120。40×30 的图片似乎是缩略图，请将它们移到别处。");
  EXPECT_EQ(problem(other, {.camera_grouping_policy = {}}), "");
  EXPECT_EQ(problem(turned, {.camera_grouping_policy = 3}),
            "Unsupported camera grouping policy version: 3");
}

TEST_F(RequestValidation, RefusesWhatIsMeantForOtherCaptures) {
  CaptureInput capture = photos(30);
  EXPECT_EQ(problem(capture, {.policy = {.version = 3, .frame_sampling_ratio = 0.5}}),
            "Legacy frame ratio is supported only for a single video");
  capture.frame_removal_fps = 1;
  EXPECT_EQ(problem(capture), "Frame removal FPS is supported only for video inputs");
  capture = photos(30);
  capture.identity = compute_input_identity(photos(30).source).value();
  EXPECT_TRUE(problem(capture).starts_with("INPUT_CHANGED: "));
}

}  // namespace
}  // namespace torvane::pipeline
