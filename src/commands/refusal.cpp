#include "commands/refusal.h"

#include "json/service_error.h"
#include "wording/failure.h"

namespace torvane::commands {

json::Value refusal(const Error& error) {
  const ServiceError coded = error;
  if (!coded.reason) return wording::text_with_facts(error);
  return json::Object{{"code", coded.code},
                      {"reason", *coded.reason},
                      {"message", wording::text_with_facts(coded.message, error)}};
}

json::Value refusal(const ServiceError& error) {
  if (!error.cause) return json::refusal_to_value(error);
  ServiceError told = error;
  told.message = wording::text_with_facts(error.message, *error.cause);
  return json::refusal_to_value(told);
}

}  // namespace torvane::commands
