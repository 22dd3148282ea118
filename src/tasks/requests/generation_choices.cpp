#include "tasks/requests/generation_choices.h"

#include "json/json.h"

namespace torvane::tasks {

Result<json::Value> request_parameters(const GenerationChoices& choices) {
  json::Value parameters = json::Object();
  parameters.set("inputs", TRY(json::to_value(choices.inputs)));
  parameters.set("generationPolicy", TRY(json::to_value(choices.policy)));
  parameters.set("source_project_id", TRY(json::to_value(choices.source_project)));
  parameters.set("reshootOptions", TRY(json::to_value(choices.reshoot)));
  parameters.set("gpuSelection", TRY(json::to_value(choices.gpu)));
  return parameters;
}

}  // namespace torvane::tasks
