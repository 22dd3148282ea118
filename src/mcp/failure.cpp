#include "mcp/failure.h"

#include "activity/redaction.h"
#include "base/text.h"
#include "json/service_error.h"

namespace torvane::mcp {
namespace {

using json::Value;

// Members of an error's details that hold words for people.
constexpr std::string_view kWords[] = {"text",        "title",       "label",
                                       "detail",      "reason",      "message",
                                       "preparation", "description", "pipelineError"};
constexpr std::string_view kPlaces[] = {"path",        "paths", "directory",
                                        "directories", "root",  "roots"};

bool names_place(const std::string& member) {
  std::string name = lower_ascii(member);
  std::erase(name, '_');
  return std::ranges::any_of(kPlaces, [&](std::string_view end) { return name.ends_with(end); });
}

void redact(Value& value) {
  if (const auto* text = value.string()) {
    value = activity::redact_log_text(*text, {});
  } else if (auto* items = value.array()) {
    for (Value& item : *items) redact(item);
  } else if (auto* members = value.object()) {
    std::erase_if(*members, [](const json::Member& member) { return names_place(member.first); });
    for (auto& [name, member] : *members) redact(member);
  }
}

void redact_words(Value& value) {
  if (auto* items = value.array())
    for (Value& item : *items) redact_words(item);
  if (auto* members = value.object())
    for (auto& [name, member] : *members)
      std::ranges::find(kWords, name) != std::end(kWords) ? redact(member) : redact_words(member);
}

}  // namespace

Value describe_failure(const ServiceError& error) {
  Value failure = json::refusal_to_value(error);
  redact(*failure.find("message"));
  if (Value* details = failure.find("details")) redact_words(*details);
  return failure;
}

}  // namespace torvane::mcp
