#include "commands/command.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "commands/test_program.h"
#include "json/record.h"

namespace torvane::commands {

// Made-up commands, one for each way to answer.
struct ReadChunk {
  std::optional<Uuid> preview_token;
  std::optional<uint64_t> offset;
  std::optional<std::string> file;
  static const json::Type& json();
};
JSON_RECORD(ReadChunk, optional("previewToken", &ReadChunk::preview_token),
            optional("offset", &ReadChunk::offset), optional("file", &ReadChunk::file));

struct Busy {
  std::string code;
  static const json::Type& json();
};
JSON_RECORD(Busy, required("code", &Busy::code));

namespace {

using testing::AllOf;
using testing::HasSubstr;

Result<Bytes> read_chunk(Services&, const ReadChunk& chunk) {
  return Bytes{fmt::format("{} {} {}", chunk.preview_token.has_value(), chunk.offset.value_or(99),
                           chunk.file.value_or("-"))};
}
Result<uint64_t> write_chunk(Services&, const ReadChunk& chunk, std::string_view body) {
  return chunk.offset.value_or(0) + body.size();
}
Result<> fail_with_text(Services&) { return fail("项目 ID 无效"); }
Result<> fail_for_colmap(Services&) { return fail(Error::of(Error::Kind::kColmapDisabled)); }
std::expected<void, Busy> fail_with_record(Services&) { return std::unexpected(Busy{"busy"}); }
ServiceResult<> fail_with_code(Services&) {
  ServiceError error = ServiceError::of("CONFIRMATION_REQUIRED", "Ask");
  error.details = R"({"questions":[1]})";
  return std::unexpected(error);
}

Answer run(TestProgram& program, const Command& command, const Call& call = {}) {
  return command.run(command, program.services, call);
}

TEST(Commands, GetArgumentsOfRawCallsInHeaders) {
  TestProgram program;
  std::map<std::string, std::string> headers;
  const Call call = {.body = "12345", .header = [&](const std::string& name) {
                       const auto header = headers.find(name);
                       return header == headers.end() ? std::nullopt
                                                      : std::optional(header->second);
                     }};
  const Command read = command<read_chunk>("read_chunk");
  const Answer answer = run(program, read, call);
  EXPECT_FALSE(answer.is_json);
  EXPECT_EQ(answer.body, "false 99 -");
  headers = {{"x-kestrano-preview-token", "5c3a1a5e-9c0c-4d21-9a4f-6d0c3a4d9c11"},
             {"x-kestrano-offset", "+1024000"},
             {"x-kestrano-file", "123"}};
  EXPECT_EQ(run(program, read, call).body, "true 1024000 123");
  headers = {{"x-kestrano-preview-token", "abc"}, {"x-kestrano-offset", "-1"}};
  EXPECT_EQ(run(program, read, call).body, "false 99 -") << "unreadable headers count as missing";

  headers = {{"x-kestrano-offset", "1"}};
  EXPECT_EQ(run(program, command<write_chunk>("write_chunk"), call).body, "6");
}

TEST(Commands, RefuseInTheFormOfTheirError) {
  TestProgram program;
  const std::pair<Command, std::string> cases[] = {
      {command<fail_with_text>(""), R"("外部进程执行失败：项目 ID 无效")"},
      {command<fail_for_colmap>(""), R"({"code":"UNSUPPORTED_INPUT","reason":"colmap_disabled",)"
                                     R"("message":"暂不支持导入 COLMAP 文件或文件夹。"})"},
      {command<fail_with_record>(""), R"({"code":"busy"})"},
      {command<fail_with_code>(""),
       R"({"code":"CONFIRMATION_REQUIRED","message":"Ask","task_id":null,"run_id":null,)"
       R"("details":{"questions":[1]}})"},
  };
  for (const auto& [command, refusal] : cases) {
    const Answer answer = run(program, command);
    EXPECT_TRUE(answer.refused);
    EXPECT_EQ(answer.body, refusal);
  }
}

TEST(Commands, AreFoundByTheirExactName) {
  TestProgram program;
  EXPECT_EQ(program.call("get_shared_tasks", R"({"more": 1})").body, "[]");
  for (const char* name : {"Get_shared_tasks", "get_shared_tasks2", "get_shared", ""}) {
    const Answer answer = program.call(name);
    EXPECT_TRUE(answer.refused);
    EXPECT_EQ(answer.body, fmt::format("\"Command {} not found\"", name));
  }
}

TEST(Commands, NameTheArgumentThatIsWrong) {
  TestProgram program;
  const std::pair<const char*, const char*> cases[] = {
      {"{}", "missing field"},
      {R"({"taskId": 5})", "expected a string"},
      {R"({"taskId": "garden"})", "formatted UUID"},
      {R"({"taskId": null})", "expected a string"},
  };
  for (const auto& [arguments, reason] : cases) {
    const Answer answer = program.call("get_shared_task", arguments);
    EXPECT_TRUE(answer.refused);
    EXPECT_THAT(answer.body,
                AllOf(HasSubstr("get_shared_task"), HasSubstr("`taskId`"), HasSubstr(reason)));
  }
  EXPECT_TRUE(
      program.call("get_shared_task", "[\"5c3a1a5e-9c0c-4d21-9a4f-6d0c3a4d9c11\"]").refused);
}

TEST(Commands, TellWhichTaskIsUnknown) {
  TestProgram program;
  const Answer answer =
      program.call("get_shared_task", R"({"taskId": "5c3a1a5e-9c0c-4d21-9a4f-6d0c3a4d9c11"})");
  EXPECT_TRUE(answer.refused);
  EXPECT_THAT(answer.body, HasSubstr(R"("code":"TASK_NOT_FOUND")"));
}

}  // namespace
}  // namespace torvane::commands
