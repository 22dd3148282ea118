#include "commands/refusal.h"

#include "json/service_error.h"

namespace torvane::commands {

json::Value refusal(const Error& error) {
  const ServiceError coded = error;
  if (!coded.reason) return error.text();
  return json::Object{{"code", coded.code}, {"reason", *coded.reason}, {"message", coded.message}};
}

json::Value refusal(const ServiceError& error) { return json::refusal_to_value(error); }

}  // namespace torvane::commands
