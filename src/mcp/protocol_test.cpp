#include "mcp/protocol.h"

#include "mcp/test_agent.h"
#include "mcp/words.h"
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

TEST_F(Protocol, DescribesItsTools) {
  const Value listed = ask("tools/list", Object{{"cursor", "x"}});
  std::vector<std::string> names;
  for (const Value& tool : *listed.at("/result/tools")->array()) {
    names.push_back(*tool.find("name")->string());
    EXPECT_FALSE(json::compact_text(tool)->contains("\"shape\"")) << names.back();
  }
  EXPECT_THAT(names,
              testing::ElementsAre("get_app_status", "inspect_generation_input",
                                   "inspect_reshoot_input", "create_generation_task", "start_task",
                                   "resume_task", "start_model_export", "get_model_export_status",
                                   "confirm_model_export", "cancel_model_export", "list_tasks",
                                   "get_task_status", "read_task_logs", "cancel_task"));
}

TEST_F(Protocol, TellsFailuresInTheWordsOfTheWindow) {
  context.input_roots = {"/a", "/card", "/models", "/engines", "/media/ann/disk"};
  for (const auto& [error, english, _] : wording::failure_cases()) {
    const auto refused = describe_failure(context, error);
    EXPECT_THAT(*refused.find("message")->string(), testing::StartsWith(english));
    const wording::StoredFailure stored{.code = "", .message = wording::text_with_facts(error)};
    const auto ended = describe_failure(context, stored, std::nullopt);
    EXPECT_EQ(*ended.find("message"), Value(english));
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
    EXPECT_EQ(*failure.find("message"), Value("at [REDACTED]."));
  }
  // What lies in its own folders the agent knows.
  const std::string own = inputs.native();
  error.message = fmt::format("{0}/a b.jpg {0} {0}2/c.jpg：/etc/hosts {0}/d: file:///b", own);
  EXPECT_EQ(*describe_failure(context, error).find("message")->string(),
            fmt::format("{0}/a b.jpg {0} [REDACTED][REDACTED] {0}/d: file:[REDACTED].", own));
  // Sentences name the program's own files.
  error.message = "the project.json in /home/ann/x, not garden.json";
  EXPECT_EQ(*describe_failure(context, error).find("message"),
            Value("the project.json in [REDACTED] not [REDACTED]."));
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

  const std::tuple<const char*, const char*, const char*> reasons[] = {
      {"get_task_status", R"({"task_id":5})",
       "task_id: invalid type, expected a string. The reply of list_tasks has it"},
      {"get_task_status", "{}", "missing field `task_id`"},
      {"get_task_status", R"({"task_id":"garden"})",
       "task_id: UUID parsing failed: `garden` is no formatted UUID. The reply of list_tasks has "
       "it"},
      {"inspect_generation_input", R"({"quality":"fast","inputs":["/a b/c"]})",
       "inputs: invalid type, expected an object whose `mode` is one of `materials`, `colmap`"},
      {"start_task", R"({"task_id":"6a9a3e1c-0000-4000-8000-000000000000","gpuSelection":{}})",
       "unknown field `gpuSelection`, expected one of `task_id`, `retry_failed_run_id`, "
       "`gpu_selection`"},
      {"inspect_generation_input", R"({"quality":"best","input_path":"/a"})",
       "quality: unknown variant `best`, expected one of `fast`, `balanced`, `high`"},
      {"create_generation_task",
       R"({"quality":"fast","input_path":"/a","client_request_id":"x","answers":{"inputs":{}}})",
       "answers: unknown field `inputs`, expected one of `input_projection`, `small_images`, "
       "`image_order`, `model_condition`, `camera_relation`"}};
  for (const auto& [tool, arguments, reason] : reasons) {
    const Value told = use(tool, value(arguments));
    EXPECT_EQ(*told.at("/error/message"),
              Value(fmt::format("The tool's arguments are invalid: {}.", reason)));
  }
  const Value long_one = use("get_task_status", Object{{"task_id", std::string(100'000, 'x')}});
  EXPECT_LT(json::compact_text(long_one)->size(), 300u);
  EXPECT_TRUE(use("list_tasks", value(R"({"limit":5.0})")).find("tasks")) << "5.0 is an integer";
  EXPECT_EQ(refusal("list_tasks", R"({"limit":5.5})"), "INVALID_ARGUMENT");
}

}  // namespace
}  // namespace torvane::mcp
