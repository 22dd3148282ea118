// For tests of commands: a desktop program without a window, with data folders of its own. Whatever
// a test doesn't set does nothing.
//
//   TestProgram program;
//   EXPECT_EQ(program.call("get_shared_tasks", "{}").body, "[]");
#pragma once

#include <cstdlib>

#include "commands/commands.h"
#include "platform/temporary_folder.h"

namespace torvane::commands {

class TestProgram {
 public:
  explicit TestProgram(tasks::RunWork work = {}) : tasks(setup(std::move(work))) {}

  Answer call(std::string name, std::string arguments = "{}") {
    return answer_call(services, {.name = std::move(name), .body = std::move(arguments)});
  }

 private:
  tasks::TaskServiceSetup setup(tasks::RunWork work) const {
    setenv("XDG_DATA_HOME", (folder.path() / "data").c_str(), 1);
    return {.folder = folder.path() / "data",
            .generation_lock = folder.path() / "data/generation.lock",
            .work = std::move(work),
            .check_inputs = [](const auto&...) -> Result<> { return {}; }};
  }

 public:
  const platform::TemporaryFolder folder;
  tasks::TaskService tasks;
  Services services{tasks};
};

}  // namespace torvane::commands
