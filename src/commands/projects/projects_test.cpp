#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <semaphore>

#include "commands/projects/detail.h"
#include "commands/test_program.h"
#include "pipeline/state/project_creation.h"
#include "pipeline/state/run_documents.h"
#include "project/app_settings.h"

namespace torvane::commands {
namespace {

using pipeline::CreatedProject;
using testing::ElementsAre;
using testing::HasSubstr;

class ProjectCommands : public testing::Test {
 protected:
  ProjectCommands() {
    EXPECT_TRUE(platform::create_folders(root));
    EXPECT_TRUE(project::update_app_settings([&](project::AppSettings& settings) {
      settings.projects_root = root;
      return true;
    }));
  }
  CreatedProject make(const std::string& name) {
    return *pipeline::create_project_folder(
        {.name = name, .folder_name = name, .projects_root = root, .register_in_catalog = true},
        {});
  }
  void write_log(const CreatedProject& project, const std::string& name, std::string_view text) {
    const Path file = project.paths.logs_dir / name;
    ASSERT_TRUE(platform::create_folders(file.parent_path()));
    ASSERT_TRUE(platform::write_new_file(file, text));
  }
  ProjectTaskDetail detail(const CreatedProject& project) {
    const auto detail =
        get_project_task_detail(program.services, {.project_id = project.metadata.id.text()});
    EXPECT_TRUE(detail) << detail.error().text();
    return detail.value_or(ProjectTaskDetail());
  }

  TestProgram program;
  const Path root = program.folder.path() / "projects";
};

TEST_F(ProjectCommands, ListWhatNobodyWorksOnAsInterrupted) {
  EXPECT_EQ(
      program.call("get_project_overview").body,
      fmt::format(R"({{"projectsRoot":"{}","plannerEnabled":true,"projects":[]}})", root.string()));
  make("garden");
  EXPECT_THAT(program.call("get_project_overview").body,
              AllOf(HasSubstr(R"("name":"garden")"), HasSubstr(R"("status":"interrupted")")));
}

TEST_F(ProjectCommands, WhatIsSwitchedOffStaysOffInOldSettings) {
  ASSERT_TRUE(project::update_app_settings([](project::AppSettings& settings) {
    settings.schema_version = 1;  // then this couldn't be switched off yet
    return true;
  }));
  program.call("set_planner_enabled", R"({"enabled":false})");
  EXPECT_THAT(program.call("get_project_overview").body, HasSubstr(R"("plannerEnabled":false)"));
}

TEST_F(ProjectCommands, TellHowFarAProjectIs) {
  EXPECT_EQ(program.call("get_project_task_detail", R"({"projectId":"abc"})").body,
            "\"外部进程执行失败：项目 ID 无效\"");
  const CreatedProject project = make("garden");
  auto state = *pipeline::load_pipeline_state(project.paths);
  const auto told = [&] {
    EXPECT_TRUE(pipeline::save_pipeline_state(project.paths, state));
    const ProjectTaskDetail shown = detail(project);
    return std::pair(*shown.stage, *shown.progress);
  };
  EXPECT_EQ(told(), std::pair(PipelineStage::kExtractingFrames, 0.0));
  state.features_complete = true;
  EXPECT_EQ(told(), std::pair(PipelineStage::kMatching, 32.0));
  state.brush_complete = true;
  EXPECT_EQ(told(), std::pair(PipelineStage::kExporting, 98.0));
}

TEST_F(ProjectCommands, ShowTheEndOfLogsWithoutAJournal) {
  const CreatedProject project = make("garden");
  EXPECT_TRUE(detail(project).logs.empty());
  write_log(project, "a.log", "\none\r\ntwo");
  write_log(project, "sub/b.log", "in " + project.paths.root.string() + "\n");
  write_log(project, "x.txt", "no log");
  const auto lines = detail(project).logs;
  ASSERT_EQ(lines.size(), 3u);
  EXPECT_EQ(lines[0].source + lines[0].message, "a.logone");
  EXPECT_EQ(lines[2].source, "sub/b.log");
  EXPECT_THAT(lines[2].message, Not(HasSubstr("garden")));

  std::string many(100'000, 'x');
  for (int i = 0; i < 600; ++i) many += fmt::format("\nline {}", i);
  write_log(project, "sub/c.log", many);
  const auto newest = detail(project).logs;
  EXPECT_EQ(newest.size(), 500u);
  EXPECT_EQ(newest.back().message, "line 599");

  std::filesystem::create_symlink("/etc", project.paths.logs_dir / "link");
  const ProjectTaskDetail refused = detail(project);
  EXPECT_TRUE(refused.logs.empty());
  EXPECT_EQ(refused.logs_unavailable, true);
}

TEST_F(ProjectCommands, OpenTheFoldersOfAProject) {
  std::vector<Path> opened;
  program.services.desktop.open_folder = [&](const Path& folder) -> Result<> {
    opened.push_back(folder);
    return {};
  };
  const CreatedProject project = make("garden");
  const auto open = [&](const char* location) {
    return program
        .call("open_project_location", fmt::format(R"({{"projectId":"{}","location":"{}"}})",
                                                   project.metadata.id.text(), location))
        .body;
  };
  EXPECT_EQ(open("project"), "null");
  EXPECT_THAT(open("source"), HasSubstr("该项目没有外部源文件"));
  EXPECT_THAT(open("Logs"), HasSubstr("`location`"));
  std::filesystem::remove_all(project.paths.logs_dir);
  EXPECT_THAT(open("logs"), HasSubstr("不支持的文件路径："));
  EXPECT_THAT(opened, ElementsAre(project.paths.root));
}

TEST_F(ProjectCommands, TellThatNothingIsGoingOn) {
  EXPECT_EQ(program.call("get_app_runtime_status").body,
            R"({"pipelineRunning":false,"pipelineProjectId":null,)"
            R"("pipelineWorkspaceTaskId":null,"pipelineRunElapsedMs":0,)"
            R"("pipelineElapsedOffsetMs":0,"previewProjectId":null,"taskAcceleration":null})");
}

// However much the run tells afterwards.
TEST(RuntimeStatus, KnowsHowTheRunIsAccelerated) {
  std::binary_semaphore told(0), over(0);
  TestProgram program([&](const auto&,
                          process::RunContext& run) -> Result<pipeline::PipelineResult> {
    run.report({.acceleration = process::ColmapAccelerationStatus{.reason = "on the processor"}});
    for (int i = 0; i < 300; ++i)
      run.report({.stage = PipelineStage::kMatching, .message = std::to_string(i)});
    told.release();
    over.acquire();
    return fail("ended");
  });
  const Path video = program.folder.path() / "garden.mp4";
  ASSERT_TRUE(platform::write_new_file(video, "not looked at"));
  const auto task = program.tasks.create(
      {.source = "gui", .input_path = video, .projects_root = program.folder.path() / "projects"});
  ASSERT_TRUE(program.tasks.start(task->task_id));
  told.acquire();
  EXPECT_THAT(program.call("get_app_runtime_status").body, HasSubstr("on the processor"));
  over.release();
  program.tasks.wait_until_idle();
  EXPECT_THAT(program.call("get_app_runtime_status").body, HasSubstr(R"("taskAcceleration":null)"));
}

}  // namespace
}  // namespace torvane::commands
