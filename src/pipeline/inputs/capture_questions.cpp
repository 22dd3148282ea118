#include "pipeline/inputs/capture_questions.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(CaptureAnswer, optional("projection", &CaptureAnswer::projection),
            optional("cameraRelation", &CaptureAnswer::camera_relation),
            optional("imageMatchingStrategy", &CaptureAnswer::image_matching_strategy),
            optional("confirmedSmallImages", &CaptureAnswer::confirmed_small_images),
            optional("confirmedImageOrder", &CaptureAnswer::confirmed_image_order));
JSON_RECORD(CaptureOption, required("label", &CaptureOption::label),
            required("answer", &CaptureOption::answer));
JSON_RECORD(CaptureQuestion, required("key", &CaptureQuestion::key),
            required("title", &CaptureQuestion::title),
            required("description", &CaptureQuestion::description),
            required("count", &CaptureQuestion::count),
            required("options", &CaptureQuestion::options),
            optional("onlyWith", &CaptureQuestion::only_with));

namespace {

CaptureQuestion input_projection(const CaptureAnalysis& capture) {
  const bool images = capture.image_sequence.has_value();
  CaptureQuestion question{.key = FailureName::kInputProjection,
                           .title = images ? "source.chooseImageType" : "source.chooseType",
                           .description = images ? "source.ambiguousImages" : "panorama.ambiguous",
                           .options = {{images ? "source.images" : "panorama.ordinaryDetected",
                                        {.projection = VideoProjection::kPerspective}}}};
  if (capture.projection_detection.supported_erp)
    question.options.push_back({images ? "source.panoramaImages" : "source.fullPanorama",
                                {.projection = VideoProjection::kEquirectangular}});
  return question;
}

CaptureQuestion camera_relation() {
  using enum CameraRelation;
  return {.key = FailureName::kCameraRelation,
          .title = "reshoot.cameraTitle",
          .description = "reshoot.cameraDescription",
          .options = {{"reshoot.camera.same", {.camera_relation = kSame}},
                      {"reshoot.camera.different", {.camera_relation = kDifferent}},
                      {"reshoot.camera.unsure", {.camera_relation = kUnsure}}},
          .only_with = VideoProjection::kPerspective};
}

CaptureQuestion small_images() {
  return {.key = FailureName::kSmallImages,
          .title = "dialog.smallSequenceTitle",
          .description = "dialog.smallSequence",
          .options = {{"preflight.acceptWarning", {.confirmed_small_images = true}}}};
}

CaptureQuestion image_order() {
  const auto order = [](ImageMatchingStrategy strategy) {
    return CaptureAnswer{.image_matching_strategy = strategy, .confirmed_image_order = true};
  };
  return {.key = FailureName::kImageOrder,
          .title = "preflight.imageOrderTitle",
          .description = "preflight.imageOrderDescription",
          .options = {{"preflight.ordered", order(ImageMatchingStrategy::kSequential)},
                      {"preflight.unordered", order(ImageMatchingStrategy::kExhaustive)}}};
}

}  // namespace

std::vector<CaptureQuestion> capture_questions(const CaptureAnalysis& capture, bool is_added) {
  const auto& images = capture.image_sequence;
  std::vector<CaptureQuestion> questions;
  if (capture.projection_detection.requires_choice) questions.push_back(input_projection(capture));
  if (is_added) questions.push_back(camera_relation());
  if (images && !is_added && images->image_count < kFewImages) questions.push_back(small_images());
  if (images && images->image_count > kManyImages) questions.push_back(image_order());
  for (CaptureQuestion& question : questions) question.count = images ? images->image_count : 0;
  return questions;
}

bool is_open(const CaptureQuestion& question, const CaptureInput& capture) {
  if (question.only_with && capture.projection != question.only_with) return false;
  switch (question.key) {
    case FailureName::kInputProjection:
      return capture.projection == VideoProjection::kAuto;
    case FailureName::kCameraRelation:
      return !capture.camera_relation;
    case FailureName::kSmallImages:
      return !capture.confirmed_small_images;
    default:
      return !capture.confirmed_image_order;
  }
}

}  // namespace torvane::pipeline
