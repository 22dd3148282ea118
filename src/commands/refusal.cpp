#include "commands/refusal.h"

#include "json/service_error.h"

namespace torvane::commands {

Refusal refusal(const Error& error) {
  const ServiceError coded = error;
  const std::string text = coded.reason ? coded.message : error.text();
  json::Value value = text;
  if (coded.reason)
    value = json::Object{{"code", coded.code}, {"reason", *coded.reason}, {"message", text}};
  return {std::move(value), error.facts()};
}

Refusal refusal(const ServiceError& error) {
  return {json::refusal_to_value(error), error.cause ? error.cause->facts() : FailureFacts()};
}

}  // namespace torvane::commands
