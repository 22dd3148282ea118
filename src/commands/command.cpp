#include "commands/command.h"

#include "base/numbers.h"
#include "base/text.h"
#include "json/record.h"

namespace torvane::commands {
namespace {

// "previewToken" -> "x-kestrano-preview-token"
std::string header_name(std::string_view key) {
  std::string name = "x-kestrano-";
  for (const char c : key) {
    if (c >= 'A' && c <= 'Z') name += '-';
    name += c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
  }
  return name;
}

// Nothing where the text is none of the type's values.
std::optional<json::Value> header_value(const json::Type& type, const std::string& text) {
  switch (type.kind) {
    case json::Kind::kOptional:
      return header_value(type.element(), text);
    case json::Kind::kUnsigned:
      return parse_number<uint64_t>(text);
    case json::Kind::kUuid:
      return Uuid::parse(text) ? std::optional<json::Value>(text) : std::nullopt;
    default:
      return text;
  }
}

// A header that can't be read counts as missing.
std::string arguments_in_headers(const json::Type& type, const Call& call) {
  json::Value arguments = json::Object();
  for (const json::Field& field : type.record->fields) {
    const auto text = call.header ? call.header(header_name(field.key)) : std::nullopt;
    if (!text) continue;
    if (auto value = header_value(field.type(), *text)) arguments.set(field.key, *std::move(value));
  }
  return json::compact_text(arguments).value_or("{}");
}

// One member of the arguments, by the rules of the whole record.
Result<> read_field(const json::Type& type, const json::Field& field, std::string_view text,
                    void* arguments) {
  const json::Record only{field};
  const json::Type part = {.kind = json::Kind::kRecord, .size = type.size, .record = &only};
  return json::read_into(part, arguments, text, json::Unknown::kSkip);
}

}  // namespace

Result<> read_arguments(const Command& command, const json::Type& type, const Call& call,
                        void* arguments) {
  const std::string in_headers = command.is_raw() ? arguments_in_headers(type, call) : "";
  const std::string_view text = command.is_raw() ? in_headers : trim(call.body);
  if (!text.starts_with('{'))
    return fail(fmt::format("Command {} takes its arguments as a JSON object", command.name));
  const auto read = json::read_into(type, arguments, text, json::Unknown::kAsRecordSays);
  if (read) return {};
  // The argument at fault is the one that can't be read alone either.
  for (const json::Field& field : type.record->fields) {
    const auto alone = read_field(type, field, text, arguments);
    if (!alone)
      return fail(fmt::format("Invalid argument `{}` of command {}: {}", field.key, command.name,
                              alone.error().detail()));
  }
  return fail(
      fmt::format("Invalid arguments of command {}: {}", command.name, read.error().detail()));
}

Answer refuse(const Refusal& refusal) {
  return {.refused = true,
          .body = json::compact_text(refusal.value).value_or("null"),
          .facts = json::compact_text(refusal.facts).value_or("{}")};
}

}  // namespace torvane::commands
