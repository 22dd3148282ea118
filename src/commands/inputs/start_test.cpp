#include "commands/inputs/start.h"

#include <gmock/gmock.h>

#include "commands/models/test_project.h"
#include "project/app_settings.h"

namespace torvane::commands {
namespace {

using testing::HasSubstr;

TEST(Start, MakesNoTaskThatCannotBeginBesideAnImport) {
  TestProgram program;
  const Path root = program.folder.path() / "projects";
  ASSERT_TRUE(platform::create_folders(root));
  ASSERT_TRUE(project::update_app_settings([&](project::AppSettings& settings) {
    settings.projects_root = root;
    return true;
  }));
  const FinishedProject project = add_finished_project(program, "garden");
  const Path video = program.folder.path() / "more.mp4";
  ASSERT_TRUE(platform::write_new_file(video, "not looked at"));
  auto& imports = program.services.imports;
  const auto [probe, found] = *imports.probe(imports.select(project.model), {});
  ASSERT_TRUE(imports.begin({.probe_id = probe, .model_id = found.models.at(0).id}));

  const std::pair<const char*, std::string> starts[] = {
      {"start_gui_inputs",
       fmt::format(R"({{"quality":"fast","inputs":{{"mode":"materials","items":[{{"id":"a",)"
                   R"("source":{{"kind":"video","path":"{}"}}}}]}}}})",
                   video.native())},
      {"start_pipeline", fmt::format(R"({{"path":"{}","quality":"fast","projectsRoot":"{}"}})",
                                     video.native(), root.native())},
      {"start_gui_reshoot",
       fmt::format(R"({{"request":{{"sourceProjectId":"{}","reshootPath":"{}",)"
                   R"("inputType":"video","projectsRoot":"{}"}}}})",
                   project.id.text(), video.native(), root.native())}};
  for (const auto& [command, arguments] : starts) {
    EXPECT_THAT(program.call(command, arguments).body,
                HasSubstr("已有 Gaussian 导入正在进行，请等待完成后再启动"));
    EXPECT_EQ(program.call("get_shared_tasks").body, "[]");
  }
  imports.cancel_running();
  const std::string& pipeline = starts[1].second;
  EXPECT_THAT(program
                  .call("start_pipeline", fmt::format(R"({},"workspaceTaskId":"abc"}})",
                                                      pipeline.substr(0, pipeline.size() - 1)))
                  .body,
              HasSubstr(R"("message":"外部进程执行失败：工作区任务 ID 无效")"));
}

}  // namespace
}  // namespace torvane::commands
