#include "pipeline/inputs/capture_questions.h"

#include <gmock/gmock.h>

#include "json/json.h"

namespace torvane::pipeline {
namespace {

using testing::HasSubstr;
using enum FailureName;

CaptureAnalysis photos(uint64_t count) {
  return {.image_sequence = media::ImageSequenceInfo{.image_count = count}};
}

CaptureAnalysis video(const media::ProjectionDetection& detection = {}) {
  return {.video = engines::VideoInfo(), .projection_detection = detection};
}

TEST(CaptureQuestions, DependOnWhatWasFound) {
  const auto unclear = video({.requires_choice = true}), panorama = video({.confirmed_erp = true});
  const struct {
    CaptureAnalysis found;
    bool is_added;
    std::vector<FailureName> keys;
  } cases[] = {
      {video(), false, {}},
      {unclear, false, {kInputProjection}},
      {panorama, false, {}},
      {photos(29), false, {kSmallImages}},
      {photos(30), false, {}},
      {photos(100), false, {}},
      {photos(101), false, {kImageOrder}},
      {video(), true, {kCameraRelation}},
      {unclear, true, {kInputProjection, kCameraRelation}},
      {photos(2), true, {kCameraRelation}},
      {photos(101), true, {kCameraRelation, kImageOrder}},
  };
  for (const auto& [found, is_added, keys] : cases) {
    std::vector<FailureName> raised;
    for (const auto& question : capture_questions(found, is_added)) raised.push_back(question.key);
    EXPECT_EQ(raised, keys) << *json::compact_text(found);
  }
}

TEST(CaptureQuestions, AreOpenUntilTheCaptureHasTheAnswer) {
  const auto is_open = [](const CaptureAnalysis& found, const CaptureInput& capture) {
    return pipeline::is_open(capture_questions(found, !found.image_sequence).back(), capture);
  };
  using enum VideoProjection;
  EXPECT_TRUE(is_open(photos(2), {}));
  EXPECT_FALSE(is_open(photos(2), {.confirmed_small_images = true}));
  EXPECT_TRUE(is_open(photos(200), {.confirmed_small_images = true}));
  EXPECT_FALSE(is_open(photos(200), {.confirmed_image_order = true}));
  EXPECT_TRUE(is_open(video(), {.projection = kPerspective}));
  EXPECT_FALSE(is_open(video(), {.projection = kPerspective, .camera_relation = CameraRelation()}));
  EXPECT_FALSE(is_open(video(), {.projection = kEquirectangular})) << "panoramas have one camera";
  EXPECT_FALSE(is_open(video(), {.projection = kAuto})) << "until it is known to be none";
}

TEST(CaptureQuestions, OfferOnlyWhatCanBeUsed) {
  const auto options = [](bool supported) {
    const auto found = video({.requires_choice = true, .supported_erp = supported});
    return json::compact_text(capture_questions(found, false)[0]).value();
  };
  EXPECT_THAT(options(false), testing::Not(HasSubstr("equirectangular")));
  EXPECT_THAT(options(true), HasSubstr(R"("answer":{"projection":"equirectangular"})"));
}

}  // namespace
}  // namespace torvane::pipeline
