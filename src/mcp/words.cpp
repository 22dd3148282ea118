#include "mcp/words.h"

#include "activity/redaction.h"
#include "base/text.h"
#include "json/service_error.h"
#include "project/app_settings.h"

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

// What helps somebody who has tools in place of the window's buttons, by the code or the name of a
// failure. What was said to the agent on two lines tells it already on the second.
constexpr std::pair<std::string_view, std::string_view> kNextSteps[] = {
    {"EXPORT_EXECUTOR_UNAVAILABLE", "请让 Torvane 的窗口保持打开，几秒后再试一次。"},
    {"EXPORT_NOT_FOUND", "export_id 来自 start_model_export 的回复。"},
    {"EXPORT_PUBLISHING", "请用 get_model_export_status 查看完成的文件。"},
    {"generation_runs", "list_tasks 会列出它，get_task_status 会说明进度。"},
    {"GPU_SELECTION_UNAVAILABLE", "请用 inspect_generation_input 查看可用的显卡。"},
    {"IDEMPOTENCY_CONFLICT", "每个新任务和每次新导出都需要一个新的 client_request_id。"},
    {"INVALID_CURSOR", "不写 cursor 会从头开始。"},
    {"INVALID_LOG_SOURCE", "不写 sources 时，available_sources 会列出所有日志。"},
    {"INVALID_PATH", "路径必须以 / 开头，并位于 authorized_input_roots 的文件夹中。"},
    {"INVALID_PROJECTION", "只有 inspect_generation_input 问到 input_projection 时才需要回答它。"},
    {"PATH_NOT_AUTHORIZED", "请用户在“设置”的“AI 代理”中添加这个文件夹，或选择其中已有的文件夹。"},
    {"PROJECT_DELETED", "请用户从回收站恢复它，或用 create_generation_task 重新生成模型。"},
    {"RUN_NOT_FOUND", "请用 get_task_status 查看任务最近一次执行的 run_id。"},
    {"STALE_CONFIRMATION", "请用 get_model_export_status 查看现在的问题。"},
    {"STALE_RUN_ID", "请用 get_task_status 查看任务最近一次执行的 run_id。"},
    {"TASK_NOT_RESUMABLE", "要再生成一个模型，请用 create_generation_task 新建任务。"},
    {"unknown_project", "请用 list_tasks 查看所有任务及其 project_id。"},
    {"TASK_NOT_FOUND", "请用 list_tasks 查看所有任务。"},
};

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
    return text.starts_with(name) &&
           (text.size() == name.size() || std::string_view("/ \n").contains(text[name.size()]));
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
    value = redacted(in_english(*text), known);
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

std::string ended(std::string sentence) {
  return sentence.ends_with('.') ? sentence : sentence + '.';
}

// With what the agent can do now.
std::string with_next_step(std::string sentence, const std::vector<std::string_view>& known_by) {
  const auto helps = std::ranges::find_if(kNextSteps, [&](const auto& step) {
    return std::ranges::find(known_by, step.first) != known_by.end();
  });
  return helps == std::end(kNextSteps) ? sentence : sentence + '\n' + in_english(helps->second);
}

}  // namespace

std::string in_english(std::string_view text) {
  return wording::translated(text, wording::Language::kEnglish);
}

Value describe_failure(const AgentContext& context, const ServiceError& error,
                       const Value& arguments) {
  Value failure = json::refusal_to_value(error);
  Known known{.folders = context.input_roots};
  if (const auto settings = project::load_app_settings())
    known.folders.push_back(settings->projects_root);  // which may be away
  collect_paths(arguments, known.sent);
  if (error.task_id)
    if (const auto task = context.tasks.find(*error.task_id); task && task->project_path)
      known.folders.push_back(*task->project_path);
  const bool quotes_agent = error.code == "INVALID_ARGUMENT";  // who is the only one to read it
  std::vector<std::string_view> known_by{error.code};
  std::string sentence;
  if (error.cause && !quotes_agent) {
    sentence = redacted(wording::explain(error, wording::Language::kEnglish).text(), known);
    std::ranges::copy(names_of(*error.cause), std::back_inserter(known_by));
  } else {  // that was said to the agent itself, and is more exact than its code
    const std::string text = in_english(error.message);
    sentence = ended(quotes_agent ? text : redacted(text, known));
    if (text.contains('\n')) known_by.clear();
  }
  sentence = with_next_step(std::move(sentence), known_by);
  failure.set("message", std::move(sentence));
  for (const char* id : {"task_id", "run_id"})
    if (failure.find(id)->is_null()) failure.erase(id);
  if (Value* details = failure.find("details")) redact_words(*details, known);
  if (error.code == "PATH_NOT_AUTHORIZED" || error.code == "INVALID_PATH") {
    json::Array folders;
    for (const Path& root : context.input_roots) folders.emplace_back(shown(root));
    failure.set("details", Object{{"authorized_input_roots", std::move(folders)}});
  }
  return failure;
}

Value describe_failure(const AgentContext& context, const wording::StoredFailure& stored,
                       const std::optional<Path>& project) {
  Value failure = Object{{"code", stored.code}};
  Known known{.folders = context.input_roots};
  if (project) known.folders.push_back(*project);
  const std::string sentence =
      redacted(wording::explain(stored, wording::Language::kEnglish).text(), known);
  failure.set("message", with_next_step(sentence, {stored.code}));
  return failure;
}

}  // namespace torvane::mcp
