#include "commands/inputs/start_reshoot.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "commands/models/test_project.h"
#include "pipeline/state/state_file.h"

namespace torvane::commands {
namespace {

using testing::HasSubstr;

TEST(StartReshoot, AsksHowTheModelIsBeforeAnythingIsMade) {
  TestProgram program;
  const FinishedProject project = add_finished_project(program, "garden");
  const Path video = program.folder.path() / "more.mp4";
  ASSERT_TRUE(platform::write_new_file(video, "not looked at"));
  const auto answer = [&](std::string_view input_type) {
    return program.call(
        "start_gui_reshoot",
        fmt::format(R"({{"request":{{"sourceProjectId":"{}","reshootPath":"{}","inputType":"{}",)"
                    R"("projectsRoot":"{}"}}}})",
                    project.id.text(), video.native(), input_type,
                    (program.folder.path() / "projects").native()));
  };
  const Answer asked = answer("video");
  EXPECT_TRUE(asked.refused);
  EXPECT_THAT(asked.body, HasSubstr(R"("code":"CONFIRMATION_REQUIRED")"));
  EXPECT_THAT(answer("images").body, HasSubstr(R"("code":"INVALID_INPUT")"));
  EXPECT_EQ(program.call("get_shared_tasks").body, "[]");
  EXPECT_FALSE(platform::path_exists(program.folder.path() / "projects"));
}

TEST(InspectReshootSource, TellsWhatIsKnownOfAProjectThatTakesNoCaptures) {
  TestProgram program;
  const FinishedProject project = add_finished_project(program, "garden");
  ASSERT_TRUE(platform::remove_file(project.model));
  ASSERT_TRUE(platform::write_new_file(project.folder / "state.json",
                                       *json::compact_text(pipeline::PipelineStateFile())));
  for (const char* recipe : {R"(,"recipeVersion":2)", ""}) {
    const auto inspect = [&](const std::string& id) {
      return program.call("inspect_reshoot_source",
                          fmt::format(R"({{"projectId":"{}"{}}})", id, recipe));
    };
    const Answer refused = inspect(project.id.text());
    EXPECT_FALSE(refused.refused);
    EXPECT_THAT(refused.body, HasSubstr(R"("projectName":"garden")"));
    EXPECT_THAT(refused.body,
                HasSubstr(R"("eligible":false,"reason":"外部进程执行失败：只有已完成且结果完整)"));
    EXPECT_TRUE(inspect(Uuid().text()).refused);
    EXPECT_THAT(inspect("garden").body, HasSubstr("原项目 ID 无效"));
  }
}

}  // namespace
}  // namespace torvane::commands
