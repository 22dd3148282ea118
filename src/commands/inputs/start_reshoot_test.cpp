#include "commands/inputs/start_reshoot.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "commands/models/test_project.h"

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

}  // namespace
}  // namespace torvane::commands
