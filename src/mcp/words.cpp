#include "mcp/words.h"

#include "activity/redaction.h"
#include "base/text.h"
#include "json/service_error.h"
#include "project/app_settings.h"
#include "wording/failure.h"

namespace torvane::mcp {
namespace {

using json::Object, json::Value;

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

// The program's own files, which its sentences name without their folder.
constexpr std::string_view kOwnFiles[] = {"project.json", "final.ply", "database.db"};

// What may stand in a sentence as it is.
struct Known {
  std::vector<Path> folders;      // with all that lies in them
  std::vector<std::string> sent;  // paths that the agent has just named
};

// Whether a path begins behind these words.
bool can_begin_path(std::string_view before) {
  return before.empty() || std::string_view(" \n\t\"'`([{<=:;,|").contains(before.back()) ||
         before.ends_with("：");
}

// How much of the text's beginning names one of the program's own files, or what was sent.
size_t known_file_length(std::string_view text, const Known& known) {
  for (const std::string_view own : kOwnFiles)
    if (text.starts_with(own)) return own.size();
  size_t length = 0;
  for (const std::string& path : known.sent)
    if (path.size() > length && text.starts_with(path) &&
        (text.size() == path.size() || std::string_view(" \n:;,").contains(text[path.size()]) ||
         text.substr(path.size()).starts_with(".\n")))
      length = path.size();
  return length;
}

// The text begins with a path in one of the folders.
bool is_readable(std::string_view text, const Known& known) {
  return std::ranges::any_of(known.folders, [&](const Path& folder) {
    const std::string name = shown(folder);
    if (!text.starts_with(name)) return false;
    const std::string_view rest = text.substr(name.size());
    return rest.empty() || rest == "." || rest.starts_with(".\n") ||
           std::string_view("/ \n").contains(rest[0]);
  });
}

// Without what is private.
std::string redacted(std::string_view text, const Known& known) {
  std::string told;
  const auto begins_file = [&](size_t at) {
    return (text[at] == '/' || known_file_length(text.substr(at), known) > 0) &&
           can_begin_path(text.substr(0, at));
  };
  while (!text.empty()) {
    if (const size_t length = known_file_length(text, known)) {
      told += text.substr(0, length);
      text.remove_prefix(length);
      continue;
    }
    size_t end = 1;
    while (end < text.size() && !begins_file(end)) ++end;
    const std::string_view part = text.substr(0, end);
    text.remove_prefix(end);
    if (is_readable(part, known)) {
      told += part;
      continue;
    }
    told += activity::redact_log_text(part, {});
    if (!text.empty() && part.ends_with(' ')) told += ' ';  // which the redaction takes
  }
  return told;
}

void redact(Value& value, const Known& known) {
  if (const auto* text = value.string()) {
    value = redacted(*text, known);
  } else if (auto* items = value.array()) {
    for (Value& item : *items) redact(item, known);
  } else if (auto* members = value.object()) {
    std::erase_if(*members, [](const json::Member& member) { return names_place(member.first); });
    for (auto& [name, member] : *members) redact(member, known);
  }
}

void redact_words(Value& value, const Known& known) {
  if (auto* items = value.array())
    for (Value& item : *items) redact_words(item, known);
  if (auto* members = value.object())
    for (auto& [name, member] : *members)
      std::ranges::find(kWords, name) != std::end(kWords) ? redact(member, known)
                                                          : redact_words(member, known);
}

void collect_paths(const Value& arguments, std::vector<std::string>& paths) {
  const auto add = [&](const Value& path) {
    if (const auto* text = path.string(); text && !text->empty()) paths.push_back(*text);
  };
  if (const auto* items = arguments.array())
    for (const Value& item : *items) collect_paths(item, paths);
  if (const auto* members = arguments.object())
    for (const auto& [name, member] : *members) {
      if (name == "path" || name == "input_path") add(member);
      if (const auto* several = member.array(); several && name == "paths")
        std::ranges::for_each(*several, add);
      collect_paths(member, paths);
    }
}

// A failure's own words, unless more is known of it: which file it is about.
std::string told(const wording::Failure& explained, std::string_view message) {
  return explained.file ? explained.text() : in_english(message);
}

}  // namespace

std::string in_english(std::string_view text) {
  return wording::translated(text, wording::Language::kEnglish);
}

Value describe_failure(const AgentContext& context, const ServiceError& error,
                       const Value& arguments) {
  Known known{.folders = context.input_roots};
  if (const auto settings = project::load_app_settings())
    known.folders.push_back(settings->projects_root);  // which may be away
  collect_paths(arguments, known.sent);
  if (error.task_id)
    if (const auto task = context.tasks.find(*error.task_id); task && task->project_path)
      known.folders.push_back(*task->project_path);
  Value failure = json::refusal_to_value(error);
  const auto explained = wording::explain(error, wording::Language::kEnglish);
  failure.set("message", redacted(told(explained, error.message), known));
  if (Value* details = failure.find("details")) redact_words(*details, known);
  return failure;
}

std::string told_to_agents(const AgentContext& context, const tasks::TaskError& error,
                           const std::optional<Path>& project) {
  Known known{.folders = context.input_roots};
  if (project) known.folders.push_back(*project);
  const wording::StoredFailure stored{error.code, error.message, error.facts};
  const auto explained = wording::explain(stored, wording::Language::kEnglish);
  return redacted(told(explained, error.message), known);
}

}  // namespace torvane::mcp
