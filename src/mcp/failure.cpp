#include "mcp/failure.h"

#include "activity/redaction.h"
#include "base/text.h"
#include "json/service_error.h"
#include "wording/failure.h"

namespace torvane::mcp {
namespace {

using json::Object, json::Value;
using wording::Language;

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

// Whether a path begins behind these words.
bool can_begin_path(std::string_view before) {
  return before.empty() || std::string_view(" \n\t\"'`([{<=:;,|").contains(before.back()) ||
         before.ends_with("：");
}

// How much of the text's beginning names one of the program's own files.
size_t own_file_length(std::string_view text) {
  const auto own = std::ranges::find_if(
      kOwnFiles, [&](std::string_view name) { return text.starts_with(name); });
  return own == std::end(kOwnFiles) ? 0 : own->size();
}

// The text begins with a path in one of the folders.
bool is_readable(std::string_view text, const std::vector<Path>& folders) {
  return std::ranges::any_of(folders, [&](const Path& folder) {
    const std::string name = shown(folder);
    return text.starts_with(name) &&
           (text.size() == name.size() || std::string_view("/ \n").contains(text[name.size()]));
  });
}

// Without what is private. The agent knows the paths in these folders.
std::string redacted(std::string_view text, const std::vector<Path>& folders) {
  std::string told;
  const auto begins_file = [&](size_t at) {
    return (text[at] == '/' || own_file_length(text.substr(at)) > 0) &&
           can_begin_path(text.substr(0, at));
  };
  while (!text.empty()) {
    if (const size_t own = own_file_length(text)) {
      told += text.substr(0, own);
      text.remove_prefix(own);
      continue;
    }
    size_t end = 1;
    while (end < text.size() && !begins_file(end)) ++end;
    const std::string_view part = text.substr(0, end);
    text.remove_prefix(end);
    if (is_readable(part, folders)) {
      told += part;
      continue;
    }
    told += activity::redact_log_text(part, {});
    if (!text.empty() && part.ends_with(' ')) told += ' ';  // which the redaction takes
  }
  return told;
}

void redact(Value& value, const std::vector<Path>& folders) {
  if (const auto* text = value.string()) {
    value = redacted(*text, folders);
  } else if (auto* items = value.array()) {
    for (Value& item : *items) redact(item, folders);
  } else if (auto* members = value.object()) {
    std::erase_if(*members, [](const json::Member& member) { return names_place(member.first); });
    for (auto& [name, member] : *members) redact(member, folders);
  }
}

void redact_words(Value& value, const std::vector<Path>& folders) {
  if (auto* items = value.array())
    for (Value& item : *items) redact_words(item, folders);
  if (auto* members = value.object())
    for (auto& [name, member] : *members)
      std::ranges::find(kWords, name) != std::end(kWords) ? redact(member, folders)
                                                          : redact_words(member, folders);
}

// `in_words` gives the sentences in a language, without what is private.
template <class Words>
void tell(Value& failure, const Words& in_words) {
  const std::string english = in_words(Language::kEnglish);
  const std::string chinese = in_words(Language::kChinese);
  failure.set("message", english);
  if (chinese != english) failure.set("message_zh", chinese);
}

}  // namespace

Value describe_failure(const AgentContext& context, const ServiceError& error) {
  Value failure = json::refusal_to_value(error);
  std::vector<Path> folders = context.input_roots;
  if (error.task_id)
    if (const auto task = context.tasks.find(*error.task_id); task && task->project_path)
      folders.push_back(*task->project_path);
  // What has no cause was said to the agent itself, and is more exact than its code.
  tell(failure, [&](Language language) {
    const std::string text = error.cause ? wording::explain(error, language).text()
                                         : wording::translated(error.message, language);
    // That one is about the agent's own words.
    return error.code == "INVALID_ARGUMENT" ? text : redacted(text, folders);
  });
  for (const char* id : {"task_id", "run_id"})
    if (failure.find(id)->is_null()) failure.erase(id);
  if (Value* details = failure.find("details")) redact_words(*details, folders);
  if (error.code == "PATH_NOT_AUTHORIZED" || error.code == "INVALID_PATH") {
    json::Array folders;
    for (const Path& root : context.input_roots) folders.emplace_back(shown(root));
    failure.set("details", Object{{"authorized_input_roots", std::move(folders)}});
  }
  return failure;
}

Value describe_task_error(const AgentContext& context, const tasks::TaskRecord& task) {
  const tasks::TaskError& error = *task.error;
  Value failure = Object{{"code", error.code}};
  std::vector<Path> folders = context.input_roots;
  if (task.project_path) folders.push_back(*task.project_path);
  const wording::StoredFailure stored{error.code, error.message, error.classification};
  tell(failure, [&](Language language) {
    return redacted(wording::explain(stored, language).text(), folders);
  });
  if (error.failed_stage) failure.set("failed_stage", name_of(*error.failed_stage));
  if (error.engine) failure.set("engine", name_of(*error.engine));
  if (error.exit_code) failure.set("exit_code", *error.exit_code);
  if (!error.classification) return failure;
  failure.set("classification", *error.classification);
  failure.set("classification_is_heuristic", error.classification_is_heuristic);
  return failure;
}

}  // namespace torvane::mcp
