#include "tasks/requests/generation_choices.h"

#include "json/json.h"
#include "json/record.h"
#include "pipeline/inputs/input_paths.h"

namespace torvane::tasks {

JSON_RECORD(GenerationChoices, optional("inputs", &GenerationChoices::inputs),
            defaulted("generationPolicy", &GenerationChoices::policy),
            nullable("source_project_id", &GenerationChoices::base_project),
            nullable("reshootOptions", &GenerationChoices::reshoot),
            nullable("gpuSelection", &GenerationChoices::gpu));

Result<json::Value> request_parameters(const GenerationChoices& choices) {
  return json::to_value(choices);
}

Result<GenerationChoices> read_choices(const std::optional<json::Value>& parameters) {
  return json::from_value<GenerationChoices>(parameters.value_or(json::Object()));
}

Result<GenerationChoices> choices_of(const TaskRecord& task) {
  auto choices = TRY(read_choices(task.request_parameters));
  if (choices.inputs) return choices;
  choices.inputs = pipeline::single_input(task.input_path);
  auto& capture = std::get<pipeline::CaptureInputs>(choices.inputs->value).items[0];
  const auto choose = [&]<class Enum>(std::string_view name, Enum& choice) {
    const auto* said = task.request_parameters ? task.request_parameters->find(name) : nullptr;
    if (said && said->string()) choice = value_of<Enum>(*said->string()).value_or(choice);
  };
  choose("videoProjection", capture.projection);
  choose("imageMatchingStrategy", capture.image_matching_strategy);
  return choices;
}

}  // namespace torvane::tasks
