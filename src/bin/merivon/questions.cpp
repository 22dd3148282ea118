#include "bin/merivon/questions.h"

#include "base/text.h"
#include "pipeline/inputs/capture_questions.h"
#include "wording/dictionary.h"

namespace torvane::merivon {
namespace {

bool has_camera_relation(const pipeline::CaptureInput& capture) {
  return capture.projection == VideoProjection::kEquirectangular || capture.camera_relation;
}

std::string english(std::string_view key) { return wording::localized_text(key, 0).english; }

// "--camera-relation same: Same", a line for each answer, in the words in which the window asks.
std::string choices(std::string_view option, std::string_view question,
                    std::span<const std::string_view> answers) {
  std::vector<std::string> lines;
  for (const std::string_view answer : answers) {
    const std::string key = fmt::format("{}.{}", question, answer);
    lines.push_back(fmt::format("{} {}: {}", option, answer, english(key)));
  }
  return join(lines, "\n");
}

std::string options(FailureName question, bool is_asked) {
  const auto ask = [&](std::string_view key) { return is_asked ? "" : english(key) + '\n'; };
  switch (question) {
    case FailureName::kInputProjection:
      return "Say with --video-projection whether this is a 360° panorama (equirectangular) or not "
             "(perspective).";
    case FailureName::kSmallImages:
      return "Fewer than 30 pictures seldom make a good model; --accept-small-image-warning takes "
             "them as they are.";
    case FailureName::kImageOrder:
      return "Say with --image-order whether these pictures were taken one after another "
             "(sequential) or not (exhaustive, which takes longer).";
    case FailureName::kCameraRelation:
      return ask("reshoot.cameraTitle") +
             choices("--camera-relation", "reshoot.camera", enum_names(CameraRelation()));
    default:
      return ask("reshoot.conditionTitle") + choices("--model-condition", "reshoot.condition",
                                                     enum_names(pipeline::ModelCondition()));
  }
}

}  // namespace

std::vector<FailureName> open_questions(const Generate& request, const Captures& captures) {
  std::vector<FailureName> open;
  const auto add = [&](FailureName question) {
    if (std::ranges::count(open, question) == 0) open.push_back(question);
  };
  const auto& items = captures.inputs.items;
  for (size_t i = 0; i < items.size(); ++i)
    for (const auto& question : pipeline::capture_questions(captures.analyses[i], false))
      if (is_open(question, items[i])) add(question.key);
  if (!request.base_project) return open;
  if (!std::ranges::all_of(items, has_camera_relation)) add(FailureName::kCameraRelation);
  if (!request.model_condition) add(FailureName::kModelCondition);
  return open;
}

std::string options_for(std::span<const FailureName> questions, FailureName asked) {
  std::vector<std::string> lines;
  for (const FailureName question : questions)
    lines.push_back(options(question, question == asked));
  return join(lines, "\n");
}

}  // namespace torvane::merivon
