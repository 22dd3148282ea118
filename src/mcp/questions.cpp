#include "mcp/questions.h"

#include "json/json.h"
#include "pipeline/inputs/request_validation.h"
#include "wording/dictionary.h"

namespace torvane::mcp {
namespace {

using json::Array;
using json::Object;
using json::Value;

using pipeline::kFewImages, pipeline::kManyImages;

struct Option {
  Value value;
  std::string label;
  std::string description = {};
};

// The texts are keys of the dictionary; an empty one is no text.
struct Question {
  std::string source_id;
  const char* key;
  std::string title, description;
  std::vector<Option> options;
  uint64_t count = 0;
};

Result<Value> in_words(const std::string& text, uint64_t count) {
  if (text.empty()) return Value();
  return json::to_value(wording::localized_text(text, count));
}

Result<Value> in_words(const Question& question) {
  Array options;
  for (const Option& option : question.options) {
    Value described = Object{{"value", option.value}};
    described.set("label", TRY(in_words(option.label, question.count)));
    if (!option.description.empty())
      described.set("description", TRY(in_words(option.description, question.count)));
    options.push_back(std::move(described));
  }
  Value asked = Object{{"source_id", question.source_id}, {"key", question.key}};
  asked.set("title", TRY(in_words(question.title, question.count)));
  asked.set("description", TRY(in_words(question.description, question.count)));
  asked.set("options", std::move(options));
  return asked;
}

Question model_condition() {
  Question question{.key = "model_condition", .title = "reshoot.conditionTitle"};
  for (const char* value : {"appearance", "geometry", "unsure", "good"}) {
    const std::string label = std::string("reshoot.condition.") + value;
    question.options.push_back({value, label, label + "Hint"});
  }
  return question;
}

// One capture, and what is known of it.
struct Capture {
  const pipeline::MaterialInput& material;
  const pipeline::MaterialAnalysis& analysis;
  const tasks::SourceAnswers& answers;
  bool is_added;  // to a finished project

  const auto& images() const { return analysis.image_sequence; }
  uint64_t image_count() const { return images() ? images()->image_count : 0; }
};

Question input_projection(const Capture& capture) {
  const bool images = capture.images().has_value();
  Question question{.source_id = capture.material.id,
                    .key = "input_projection",
                    .title = images ? "source.chooseImageType" : "source.chooseType",
                    .description = images ? "source.ambiguousImages" : "panorama.ambiguous",
                    .count = capture.image_count()};
  question.options.push_back(
      {"perspective", images ? "source.images" : "panorama.ordinaryDetected"});
  if (capture.analysis.projection_detection.supported_erp)
    question.options.push_back(
        {"equirectangular", images ? "source.panoramaImages" : "source.fullPanorama"});
  return question;
}

Question camera_relation(const Capture& capture) {
  return {.source_id = capture.material.id,
          .key = "camera_relation",
          .title = "reshoot.cameraTitle",
          .description = "reshoot.cameraDescription",
          .options = {{"same", "reshoot.camera.same"},
                      {"different", "reshoot.camera.different"},
                      {"unsure", "reshoot.camera.unsure"}},
          .count = capture.image_count()};
}

std::optional<Question> ask_about_camera(const Capture& capture) {
  const auto& detection = capture.analysis.projection_detection;
  const auto& answered = capture.answers.input_projection;
  if (detection.confirmed_erp && !answered) return std::nullopt;
  const auto ordinary = VideoProjection::kPerspective;
  const auto choice =
      answered.value_or(detection.requires_choice ? capture.material.projection : ordinary);
  if (detection.requires_choice && choice == VideoProjection::kAuto)
    return input_projection(capture);
  const bool is_known = capture.answers.camera_relation || capture.material.camera_relation;
  if (capture.is_added && choice == ordinary && !is_known) return camera_relation(capture);
  return std::nullopt;
}

std::optional<Question> ask_about_images(const Capture& capture) {
  if (!capture.images()) return std::nullopt;
  const uint64_t count = capture.image_count();
  const auto& [material, analysis, answers, is_added] = capture;
  if (!is_added && count < kFewImages) {
    if (material.confirmed_small_images || answers.small_images == true) return std::nullopt;
    return Question{.source_id = material.id,
                    .key = "small_images",
                    .title = "dialog.smallSequenceTitle",
                    .description = "dialog.smallSequence",
                    .options = {{true, "preflight.acceptWarning"}},
                    .count = count};
  }
  if (count <= kManyImages || material.confirmed_image_order || answers.image_order)
    return std::nullopt;
  return Question{
      .source_id = material.id,
      .key = "image_order",
      .title = "preflight.imageOrderTitle",
      .description = "preflight.imageOrderDescription",
      .options = {{"sequential", "preflight.ordered"}, {"exhaustive", "preflight.unordered"}},
      .count = count};
}

}  // namespace

ServiceResult<Array> open_questions(const Inspection& inspection,
                                    const tasks::MaterialAnswers& answers) {
  const bool is_added = inspection.project.has_value();
  std::vector<Question> questions;
  if (is_added && !answers.model_condition) questions.push_back(model_condition());
  for (size_t i = 0; i < inspection.materials.size(); ++i) {
    const auto& material = inspection.materials[i];
    const tasks::SourceAnswers known = answers.about(material.id);
    const Capture capture{material, inspection.analyses[i], known, is_added};
    if (auto question = ask_about_camera(capture)) questions.push_back(*std::move(question));
    if (auto question = ask_about_images(capture)) questions.push_back(*std::move(question));
  }
  Array asked;
  for (const Question& question : questions) {
    asked.push_back(TRY(in_words(question)));
    if (inspection.single_path) asked.back().erase("source_id");
  }
  return asked;
}

}  // namespace torvane::mcp
