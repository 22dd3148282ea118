#include <gtest/gtest.h>

#include <fstream>

#include "commands/test_program.h"

namespace torvane::commands {
namespace {

TEST(ChoosePathsTest, GivesNewFilesTheirEnding) {
  TestProgram program;
  const auto chosen = [&](const std::string& name) {
    program.services.desktop.choose_paths = [&](const PathQuestion&) -> Result<std::vector<Path>> {
      return std::vector{program.folder.path() / name};
    };
    const std::string answer =
        program
            .call("choose_paths",
                  R"({"kind": "newFile", "types": [{"name": "PLY", "extensions": ["ply"]}]})")
            .body;
    return answer.substr(answer.rfind('/') + 1);
  };
  EXPECT_EQ(chosen("vase"), R"(vase.ply"])");
  EXPECT_EQ(chosen("vase 1.5"), R"(vase 1.5.ply"])");
  EXPECT_EQ(chosen("vase.PLY"), R"(vase.PLY"])");
  std::ofstream(program.folder.path() / "older.ply") << "kept";
  EXPECT_EQ(chosen("older"), R"(older"])");
}

}  // namespace
}  // namespace torvane::commands
