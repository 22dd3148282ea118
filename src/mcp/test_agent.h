// For tests: an agent that uses the tools of a program with scripted engines. Every reply is held
// against the schema that agents are told.
#pragma once

#include "engines/scripted_engines.h"
#include "json/json.h"
#include "mcp/exports/model_exports.h"
#include "mcp/protocol.h"
#include "mcp/tool_catalogue.h"
#include "project/app_settings.h"
#include "tasks/test_tasks.h"

namespace torvane::mcp {

using json::Array;
using json::Object;
using json::Value;

inline bool has_type(const Value& value, std::string_view type) {
  constexpr std::string_view kTypes[] = {"null",   "boolean", "integer", "integer",
                                         "number", "string",  "array",   "object"};
  const std::string_view own = kTypes[value.data().index()];
  return own == type || (own == "integer" && type == "number");
}

// Where the value doesn't fit the schema; empty when it does.
inline std::string misfit(const Value& value, const Value& schema, const std::string& place = "") {
  const auto part = [&](const char* keyword) { return schema.find(keyword); };
  const auto fits = [&](const Value& other) { return misfit(value, other, place).empty(); };
  if (const Value* type = part("type")) {
    const Array types = type->array() ? *type->array() : Array{*type};
    if (std::ranges::none_of(types, [&](const Value& t) { return has_type(value, *t.string()); }))
      return place + ": type";
  }
  if (const Value* values = part("enum");
      values && std::ranges::count(*values->array(), value) == 0)
    return place + ": enum";
  if (const Value* only = part("const"); only && *only != value) return place + ": const";
  if (const Value* any = part("anyOf"); any && std::ranges::none_of(*any->array(), fits))
    return misfit(value, any->array()->front(), place);
  if (const Value* one = part("oneOf"); one && std::ranges::count_if(*one->array(), fits) != 1)
    return place + ": oneOf";
  if (const Value* no = part("not"); no && fits(*no)) return place + ": not";
  if (const auto* items = value.array(); items && part("items"))
    for (const Value& item : *items)
      if (auto wrong = misfit(item, *part("items"), place + "[]"); !wrong.empty()) return wrong;
  if (!value.object()) return "";
  if (const Value* names = part("required"))
    for (const Value& name : *names->array())
      if (!value.find(*name.string())) return place + ": no " + *name.string();
  for (const auto& [name, member] : *value.object()) {
    const Value* known = part("properties") ? part("properties")->find(name) : nullptr;
    if (!known && part("additionalProperties") == nullptr) continue;
    if (!known && *part("additionalProperties") == Value(false)) return place + ": has " + name;
    auto wrong = misfit(member, known ? *known : *part("additionalProperties"), place + "/" + name);
    if (!wrong.empty()) return wrong;
  }
  return "";
}

inline const Value& schema_of(std::string_view tool, const char* schema) {
  for (const Value& entry : *tool_catalogue().array())
    if (*entry.find("name") == Value(tool)) return *entry.find(schema);
  static const Value anything = Object();
  return anything;
}

class Agent : public engines::ScriptedEngines {
 protected:
  // Without a window, unless a test has a desktop.
  explicit Agent(tasks::RunWork work = tasks::road,
                 DesktopExports desktop = {.is_busy = [] { return false; }})
      : tasks({.folder = folder / "records",
               .generation_lock = folder / "application/generation.lock",
               .work = std::move(work),
               .check_inputs = [](const auto&, const auto&, auto&) -> Result<> { return {}; }}),
        exports(std::move(desktop)) {
    ready_engines();
    EXPECT_TRUE(platform::create_folders(inputs));
    EXPECT_TRUE(platform::create_folders(folder / "projects"));
    const auto choose_root = [this](project::AppSettings& saved) {
      saved.projects_root = *platform::real_path(folder) / "projects";
      return true;
    };
    EXPECT_TRUE(project::update_app_settings(choose_root));
    context.input_roots = {inputs};
  }

  static Value value(std::string_view text) { return json::read<Value>(text).value(); }
  Value ask(std::string_view method, Value parameters = Object()) {
    return *answer_message(
        context,
        Object{
            {"jsonrpc", "2.0"}, {"id", 1}, {"method", method}, {"params", std::move(parameters)}});
  }
  Value use(std::string_view tool, const Value& arguments = Object()) {
    const Value answer = ask("tools/call", Object{{"name", tool}, {"arguments", arguments}});
    const Value reply = *answer.at("/result/structuredContent");
    EXPECT_EQ(misfit(reply, schema_of(tool, "outputSchema")), "")
        << tool << " " << *json::compact_text(reply);
    EXPECT_EQ(*answer.at("/result/isError"),
              Value(reply.find("error") && reply.object()->size() == 1));
    return reply;
  }
  // The code of a refusal.
  std::string refusal(std::string_view tool, std::string_view arguments) {
    const Value reply = use(tool, value(arguments));
    const Value* code = reply.at("/error/code");
    return code ? *code->string() : "";
  }
  Uuid add_task(const Path& input) {
    const auto task =
        tasks.create({.source = "mcp", .input_path = input, .projects_root = folder / "projects"});
    EXPECT_TRUE(task) << task.error().text();
    return task->task_id;
  }
  Path add_video(const char* name = "garden.mp4") {
    const Path video = inputs / name;
    EXPECT_TRUE(platform::write_new_file(video, "not looked at"));
    return video;
  }

  const Path inputs = *platform::real_path(folder) / "inputs";
  tasks::TaskService tasks;
  ModelExports exports;
  AgentContext context{.tasks = tasks, .exports = exports, .engines = engines};
};

}  // namespace torvane::mcp
