#include "mcp/protocol.h"

#include "mcp/test_agent.h"
#include "mcp/words.h"
#include "wording/failure.h"
#include "wording/test_failures.h"

namespace torvane::mcp {
namespace {

class Protocol : public Agent {};

TEST_F(Protocol, AgreesOnAVersion) {
  const std::pair<const char*, const char*> cases[] = {{"2024-11-05", "2024-11-05"},
                                                       {"2025-06-18", "2025-06-18"},
                                                       {"2026-07-28", "2025-11-25"},
                                                       {"1999-01-01", "2025-11-25"}};
  for (const auto& [wanted, answered] : cases) {
    const Value greeting = ask("initialize", Object{{"protocolVersion", wanted}});
    EXPECT_EQ(*greeting.at("/result/protocolVersion"), Value(answered)) << wanted;
    EXPECT_EQ(*greeting.at("/result/capabilities"), value(R"({"tools":{}})"));
  }
}

TEST_F(Protocol, LetsEachRequestSayItsVersion) {
  const Value metadata = value(R"({"_meta":{"io.modelcontextprotocol/protocolVersion":"2026-07-28",
      "io.modelcontextprotocol/clientCapabilities":{}}})");
  const Value found = ask("server/discover", metadata);
  EXPECT_EQ(found.at("/result/supportedVersions")->array()->size(), 5u);
  EXPECT_EQ(*found.at("/result/resultType"), Value("complete"));
  const Value half =
      ask("tools/list", value(R"({"_meta":{"io.modelcontextprotocol/protocolVersion":7}})"));
  EXPECT_EQ(half.at("/error/code")->number(), -32602);
  EXPECT_THAT(*half.at("/error/message")->string(),
              testing::StartsWith("request _meta is missing or has malformed required fields: "));
}

TEST_F(Protocol, RefusesOnlyWhatItDoesNotKnow) {
  const Value unknown = ask("resources/list");
  EXPECT_EQ(*unknown.find("error"), value(R"({"code":-32601,"message":"resources/list"})"));
  EXPECT_EQ(ask("tools/call").at("/error/code")->number(), -32602);
  const Value call = Object{{"name", "list_tasks"}, {"arguments", nullptr}};
  EXPECT_EQ(*ask("tools/call", call).at("/result/isError"), Value(false));
  EXPECT_EQ(*ask("ping").find("result"), Value(Object()));
  EXPECT_FALSE(
      answer_message(context, value(R"({"jsonrpc":"2.0","method":"notifications/initialized"})")));
  EXPECT_EQ(answer_message(context, value("7"))->at("/error/code")->number(), -32600);
}

TEST_F(Protocol, SaysWhatToolsTake) {
  const Value listed = ask("tools/list", Object{{"cursor", "x"}});
  EXPECT_EQ(*listed.at("/result/tools"), tool_catalogue());
  EXPECT_FALSE(listed.at("/result/nextCursor"));

  const std::pair<const char*, bool> arguments[] = {
      {R"({"quality":"fast","input_path":"/a"})", true},
      {R"({"input_path":"/a"})", false},
      {R"({"quality":"fast","inputs":{"mode":"materials","items":[
          {"id":"a","source":{"kind":"video","path":"/a"}}]}})",
       true},
      {R"({"quality":"fast","inputs":{"mode":"colmap","input":{}}})", false},
      {R"({"quality":"fast","input_path":"/a","gpuSelection":{}})", false}};
  const Value& schema = schema_of("inspect_generation_input", "inputSchema");
  for (const auto& [text, fits] : arguments)
    EXPECT_EQ(misfit(value(text), schema).empty(), fits) << text << misfit(value(text), schema);
}

TEST_F(Protocol, NamesTheFileThatAFailureIsAbout) {
  context.input_roots = {"/a", "/card", "/models", "/engines", "/media/ann/disk"};
  for (const auto& [error, english, _] : wording::failure_cases()) {
    if (!wording::explain(error, wording::Language::kEnglish).file) continue;
    EXPECT_EQ(*describe_failure(context, error).find("message"), Value(english));
    const tasks::TaskError stored{.message = error.text(), .facts = error.facts()};
    EXPECT_EQ(told_to_agents(context, stored, std::nullopt), english);
  }
}

TEST_F(Protocol, TellsFailuresWithoutWhatIsPrivate) {
  ServiceError error = ServiceError::of("X", "at /home/ann/x");
  const std::pair<const char*, const char*> cases[] = {
      {R"({"message":"at /home/ann/x","stage":"/b"})",
       R"({"message":"at [REDACTED]","stage":"/b"})"},
      {R"({"context":{"input_path":"/a","note":"/b"}})",
       R"({"context":{"input_path":"/a","note":"/b"}})"},
      {R"({"detail":{"input_path":"/a","projectsRoot":"/a","note":"/b"}})",
       R"({"detail":{"note":"[REDACTED]"}})"}};
  for (const auto& [details, told] : cases) {
    error.details = details;
    const Value failure = describe_failure(context, error);
    EXPECT_EQ(*failure.find("details"), value(told));
    EXPECT_EQ(*failure.find("message"), Value("at [REDACTED]"));
  }
  // What lies in its own folders the agent knows.
  const std::string own = inputs.native();
  error.message = fmt::format("{0}/a b.jpg {0} {0}2/c.jpg：/etc/hosts {0}/d: file:///b", own);
  EXPECT_EQ(*describe_failure(context, error).find("message")->string(),
            fmt::format("{0}/a b.jpg {0} [REDACTED][REDACTED] {0}/d: file:[REDACTED]", own));
  // Sentences name the program's own files.
  error.message = "the project.json in /home/ann/x, not garden.json";
  EXPECT_EQ(*describe_failure(context, error).find("message"),
            Value("the project.json in [REDACTED] not [REDACTED]"));
}

TEST_F(Protocol, RefusesWrongArguments) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"list_Tasks", "{}", "UNKNOWN_TOOL"},
      {"get_app_status", R"({"x":null})", "INVALID_ARGUMENT"},
      {"get_task_status", R"({"task_id":5})", "INVALID_ARGUMENT"},
      {"cancel_task", R"({"task_id":"6a9a3e1c-0000-4000-8000-000000000000"})", "INVALID_ARGUMENT"},
      {"list_tasks", R"({"limit":0})", "INVALID_ARGUMENT"},
      {"list_tasks", R"({"limit":101})", "INVALID_ARGUMENT"},
      {"list_tasks", R"({"cursor":"abc"})", "INVALID_CURSOR"},
      {"list_tasks", R"({"cursor":"6a9a3e1c-0000-4000-8000-000000000000"})", "INVALID_CURSOR"},
      {"get_task_status", R"({"task_id":"6a9a3e1c-0000-4000-8000-000000000000"})",
       "TASK_NOT_FOUND"}};
  for (const auto& [tool, arguments, code] : cases)
    EXPECT_EQ(refusal(tool, arguments), code) << tool << arguments;

  EXPECT_EQ(
      *use("get_task_status", value(R"({"task_id":5})")).find("error"),
      value(
          R"({"code":"INVALID_ARGUMENT","message":"The tool's arguments are invalid","run_id":null,"task_id":null})"));
  EXPECT_TRUE(use("list_tasks", value(R"({"limit":5.0})")).find("tasks")) << "5.0 is an integer";
  EXPECT_EQ(refusal("list_tasks", R"({"limit":5.5})"), "INVALID_ARGUMENT");
}

}  // namespace
}  // namespace torvane::mcp
