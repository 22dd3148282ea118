#include "commands/failures/explain.h"

#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(ExplainFailure, required("code", &ExplainFailure::code),
            required("message", &ExplainFailure::message),
            optional("classification", &ExplainFailure::classification),
            required("language", &ExplainFailure::language));

Result<wording::Failure> explain_failure(Services&, const ExplainFailure& failure) {
  return wording::explain(
      {.code = failure.code, .message = failure.message, .classification = failure.classification},
      failure.language);
}

}  // namespace torvane::commands
