#include "commands/tasks/task_logs.h"

#include <gmock/gmock.h>

#include "commands/test_program.h"
#include "tasks/test_tasks.h"

namespace torvane::commands {
namespace {

using testing::HasSubstr;

TEST(TaskLogs, ComeAsTheyAreWritten) {
  TestProgram program([](const tasks::RunOrder& order, process::RunContext& run) {
    EXPECT_TRUE(tasks::long_road(order, run, 1, [] {}));
    const Path file = order.task.creation_intent->project_path / "logs/colmap.log";
    EXPECT_TRUE(platform::write_new_file(file, "正在匹配图像\nCancelled\n"));
    run.events(process::LogOpened{file, 0});
    return Result<pipeline::PipelineResult>(fail("ended"));
  });
  const Path video = program.folder.path() / "garden.mp4";
  ASSERT_TRUE(platform::write_new_file(video, "not looked at"));
  const auto task = program.tasks.create(
      {.source = "gui", .input_path = video, .projects_root = program.folder.path() / "projects"});
  ASSERT_TRUE(program.tasks.start(task->task_id));
  program.tasks.wait_until_idle();

  const auto page =
      program.call("read_shared_task_logs",
                   fmt::format(R"({{"request":{{"task_id":"{}"}}}})", task->task_id.text()));
  EXPECT_THAT(page.body, HasSubstr(R"(正在匹配图像\nCancelled\n)"));
}

}  // namespace
}  // namespace torvane::commands
