#include "commands/failures/explain.h"

#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(ExplainFailure, required("code", &ExplainFailure::code),
            required("message", &ExplainFailure::message),
            optional("facts", &ExplainFailure::facts),
            required("language", &ExplainFailure::language));

Result<wording::Failure> explain_failure(Services&, const ExplainFailure& failure) {
  return wording::explain({failure.code, failure.message, failure.facts}, failure.language);
}

}  // namespace torvane::commands
