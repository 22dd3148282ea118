#include "mcp/questions.h"

#include "json/json.h"
#include "pipeline/inputs/capture_questions.h"
#include "wording/dictionary.h"

namespace torvane::mcp {
namespace {

using json::Array;
using json::Object;
using json::Value;
using pipeline::CaptureAnswer;
using pipeline::CaptureQuestion;

Result<Value> in_words(const std::string& key, uint64_t count = 0) {
  return json::to_value(wording::localized_text(key, count));
}

Result<Value> model_condition() {
  Array options;
  for (const char* value : {"appearance", "geometry", "unsure", "good"}) {
    const std::string label = std::string("reshoot.condition.") + value;
    Value option = Object{{"value", value}};
    option.set("label", TRY(in_words(label)));
    option.set("description", TRY(in_words(label + "Hint")));
    options.push_back(std::move(option));
  }
  Value question = Object{{"source_id", ""}, {"key", name_of(FailureName::kModelCondition)}};
  question.set("title", TRY(in_words("reshoot.conditionTitle")));
  question.set("description", nullptr);
  question.set("options", std::move(options));
  return question;
}

// What an agent sends back for it.
Value value_of(const CaptureAnswer& answer) {
  if (answer.projection) return name_of(*answer.projection);
  if (answer.camera_relation) return name_of(*answer.camera_relation);
  if (answer.image_matching_strategy) return name_of(*answer.image_matching_strategy);
  return true;
}

Result<Value> in_words(const CaptureQuestion& question, const std::string& capture) {
  Array options;
  for (const auto& [label, answer] : question.options) {
    Value option = Object{{"value", value_of(answer)}};
    option.set("label", TRY(in_words(label, question.count)));
    options.push_back(std::move(option));
  }
  Value asked = Object{{"source_id", capture}, {"key", name_of(question.key)}};
  asked.set("title", TRY(in_words(question.title, question.count)));
  asked.set("description", TRY(in_words(question.description, question.count)));
  asked.set("options", std::move(options));
  return asked;
}

VideoProjection projection_of(const pipeline::CaptureInput& capture,
                              const media::ProjectionDetection& detection,
                              const tasks::CaptureAnswers& answers) {
  using enum VideoProjection;
  const auto answer = answers.input_projection.value_or(kAuto);
  if (answer != kAuto) return answer;
  if (detection.requires_choice) return capture.projection;
  return detection.confirmed_erp ? kEquirectangular : kPerspective;
}

}  // namespace

pipeline::CaptureInput with_answers(pipeline::CaptureInput capture,
                                    const pipeline::CaptureAnalysis& analysis,
                                    const tasks::CaptureAnswers& answers) {
  capture.projection = projection_of(capture, analysis.projection_detection, answers);
  capture.confirmed_small_images |= answers.small_images == true;
  capture.confirmed_image_order |= answers.image_order.has_value();
  if (answers.camera_relation) capture.camera_relation = answers.camera_relation;
  return capture;
}

ServiceResult<Array> open_questions(const Inspection& inspection,
                                    const tasks::AllAnswers& answers) {
  const bool is_added = inspection.project.has_value();
  Array asked;
  if (is_added && !answers.model_condition) asked.push_back(TRY(model_condition()));
  for (size_t i = 0; i < inspection.captures.size(); ++i) {
    const auto& [capture, analysis] = std::tie(inspection.captures[i], inspection.analyses[i]);
    const auto known = with_answers(capture, analysis, answers.about(capture.id));
    for (const CaptureQuestion& question : pipeline::capture_questions(analysis, is_added))
      if (is_open(question, known)) asked.push_back(TRY(in_words(question, capture.id)));
  }
  if (inspection.single_path)
    for (Value& question : asked) question.erase("source_id");
  return asked;
}

}  // namespace torvane::mcp
