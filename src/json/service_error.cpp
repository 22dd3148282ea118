#include "json/service_error.h"

#include "json/json.h"

namespace torvane::json {
namespace {

Value id_or_null(const std::optional<Uuid>& id) { return id ? Value(id->text()) : Value(); }

}  // namespace

Value refusal_to_value(const ServiceError& error) {
  Object members = {{"code", error.code}};
  if (error.reason) members.emplace_back("reason", *error.reason);
  members.emplace_back("message", error.message);
  members.emplace_back("task_id", id_or_null(error.task_id));
  members.emplace_back("run_id", id_or_null(error.run_id));
  if (error.details) {
    auto details = read<Value>(*error.details);
    members.emplace_back("details", details ? *std::move(details) : Value(*error.details));
  }
  return members;
}

}  // namespace torvane::json
