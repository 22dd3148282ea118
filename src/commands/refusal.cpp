#include "commands/refusal.h"

namespace torvane::commands {
namespace {

json::Value id_or_null(const std::optional<Uuid>& id) {
  return id ? json::Value(id->text()) : json::Value();
}

}  // namespace

json::Value refusal(const Error& error) {
  const ServiceError coded = error;
  if (!coded.reason) return error.text();
  return json::Object{{"code", coded.code}, {"reason", *coded.reason}, {"message", coded.message}};
}

json::Value refusal(const ServiceError& error) {
  json::Object members = {{"code", error.code}};
  if (error.reason) members.emplace_back("reason", *error.reason);
  members.emplace_back("message", error.message);
  members.emplace_back("task_id", id_or_null(error.task_id));
  members.emplace_back("run_id", id_or_null(error.run_id));
  if (error.details) {
    auto details = json::read<json::Value>(*error.details);
    members.emplace_back("details", details ? *std::move(details) : json::Value(*error.details));
  }
  return members;
}

}  // namespace torvane::commands
