#include "tasks/requests/generation_choices.h"

#include "json/json.h"
#include "json/record.h"

namespace torvane::tasks {

JSON_RECORD(GenerationChoices, optional("inputs", &GenerationChoices::inputs),
            required("generationPolicy", &GenerationChoices::policy),
            nullable("source_project_id", &GenerationChoices::source_project),
            nullable("reshootOptions", &GenerationChoices::reshoot),
            nullable("gpuSelection", &GenerationChoices::gpu));

Result<json::Value> request_parameters(const GenerationChoices& choices) {
  return json::to_value(choices);
}

}  // namespace torvane::tasks
