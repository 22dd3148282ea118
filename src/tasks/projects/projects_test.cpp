// Projects without a task, and projects that are thrown away.
#include "engines/scripted_engines.h"
#include "json/json.h"
#include "pipeline/project_list/project_summary.h"
#include "pipeline/publication/test_source.h"
#include "platform/file_lock.h"
#include "platform/random.h"
#include "project/app_settings.h"
#include "project/catalog.h"
#include "project/project_documents.h"
#include "project/working_folders.h"
#include "tasks/generation_work.h"

namespace torvane::tasks {
namespace {

using testing::HasSubstr;

class TaskProjects : public engines::ScriptedEngines {
 protected:
  TaskProjects() {
    set("HOME", folder / "home");
    EXPECT_TRUE(project::update_app_settings([&](project::AppSettings& settings) {
      settings.projects_root = garden.paths.root.parent_path();
      return true;
    }));
  }

  void change_metadata(const std::function<void(project::ProjectMetadata&)>& change) const {
    ASSERT_TRUE(project::update_project_metadata(garden.paths.root, garden.paths.id,
                                                 [&](project::ProjectMetadata& project) {
                                                   change(project);
                                                   return Result<>();
                                                 }));
  }

  const pipeline::TestSource garden{folder};
  TaskService tasks{*generation_setup(folder / "records", engines)};
};

TEST_F(TaskProjects, GetTheTaskThatTheyLack) {
  for (int i = 0; i < 40; ++i)
    garden.write(garden.paths.logs_dir / fmt::format("{}.log", i), "from an engine");
  garden.write(garden.paths.logs_dir / "notes.txt", "");
  ASSERT_TRUE(tasks.adopt_projects());
  ASSERT_TRUE(tasks.adopt_projects());
  ASSERT_EQ(tasks.list()->size(), 1u);
  const TaskRecord task = tasks.list()->front();
  EXPECT_EQ(task.status, TaskStatus::kCompleted);
  EXPECT_EQ(task.project_path, garden.paths.root);
  EXPECT_EQ(json::from_value<pipeline::PipelineResult>(*task.result)->final_ply,
            garden.paths.root / "final.ply");
  EXPECT_EQ(task.runs.at(0).kind, "legacy");
  EXPECT_EQ(task.runs[0].logs.size(), 32u);
  EXPECT_EQ(tasks.resume_project(garden.paths.id).error().code, "TASK_NOT_RESUMABLE");

  ASSERT_TRUE(tasks.report_lost_models({{garden.paths.id, Error::message("The disk is gone.")}}));
  const TaskRecord lost = *tasks.find(task.task_id);
  EXPECT_EQ(lost.status, TaskStatus::kInterrupted);
  EXPECT_EQ(lost.error->code, "ARTIFACT_UNAVAILABLE");
  EXPECT_EQ(lost.error->message, "The disk is gone.");
}

TEST_F(TaskProjects, FromAnotherMachineAreSavedTogether) {
  for (int i = 0; i < 11; ++i) {
    const Path copy = garden.paths.root.parent_path() / fmt::format("copy-{}", i);
    const std::string own_id = garden.paths.id.text(), id = platform::random_uuid().text();
    for (const char* name : {"project.json", "state.json"}) {
      std::string text = *platform::read_file(garden.paths.root / name);
      for (size_t at = 0; (at = text.find(own_id)) != std::string::npos;)
        text.replace(at, id.size(), id);
      garden.write(copy / name, text);
    }
  }
  const auto written = [] {  // by this program
    const std::string use = *platform::read_file("/proc/self/io");
    return std::stoull(use.substr(use.find("wchar: ") + 7));
  };
  const uint64_t before = written();
  ASSERT_TRUE(tasks.adopt_projects());
  EXPECT_EQ(tasks.list()->size(), 12u);
  EXPECT_LT(written() - before, 3 * platform::file_status(folder / "records/tasks.json")->size);
}

TEST_F(TaskProjects, ThatWereLeftRunningCanGoOn) {
  const Uuid owner = platform::random_uuid();
  change_metadata([&](project::ProjectMetadata& project) {
    project.status = ProjectSummaryStatus::kRunning;
    project.workspace_task_id = owner;
    project.output.reset();
  });
  ASSERT_TRUE(platform::remove_file(garden.paths.work_dir / "publish-transaction.json"));
  {
    const auto generating =
        platform::FileLock::take(folder / "data/Merivon/generation.lock", platform::LockWait::kNo);
    ASSERT_TRUE(tasks.adopt_projects());
    EXPECT_EQ(tasks.list()->size(), 0u) << "another program may work in it";
  }
  const auto resumed = tasks.resume_project(garden.paths.id);
  ASSERT_TRUE(resumed) << resumed.error().text();
  EXPECT_EQ(resumed->task_id, owner);
  tasks.wait_until_idle();
  EXPECT_EQ(tasks.find(owner)->runs.at(1).continued_from_status, TaskStatus::kInterrupted);
}

TEST_F(TaskProjects, WithANameThatIsNoTextDoNoHarmToOthers) {
  const pipeline::TestSource vase(folder / "elsewhere");
  change_metadata([](project::ProjectMetadata& project) {
    project.status = ProjectSummaryStatus::kFailed;
    project.output.reset();
  });
  const Path odd = garden.paths.root.parent_path() / "caf\xE9";  // as an old archive has it
  std::filesystem::rename(garden.paths.root, odd);
  const auto listed = [&] {
    EXPECT_TRUE(tasks.adopt_projects());
    const auto overview = pipeline::build_project_overview();
    EXPECT_TRUE(overview && json::compact_text(*overview));
    return overview ? overview->projects.size() : 0;
  };
  EXPECT_EQ(listed(), 1u);
  EXPECT_TRUE(tasks.report_lost_models({{vase.paths.id, Error::message("")}}))
      << "tasks can be saved";
  std::filesystem::rename(odd, garden.paths.root.parent_path() / "café");
  EXPECT_EQ(listed(), 2u);
  EXPECT_EQ(tasks.list()->size(), 2u);
}

TEST_F(TaskProjects, AreFoundByTheirTasksWhenTheCatalogIsLost) {
  ASSERT_TRUE(tasks.adopt_projects());
  ASSERT_TRUE(project::update_app_settings([&](project::AppSettings& settings) {
    settings.projects_root = folder / "another";
    return true;
  }));
  ASSERT_TRUE(platform::remove_file(folder / "data/Merivon/project-index.json"));
  ASSERT_TRUE(tasks.adopt_projects());
  EXPECT_EQ(pipeline::build_project_overview()->projects.size(), 1u);
}

// A later version has written its task, and this one is used again.
TEST_F(TaskProjects, GetATaskBesideOneThatCantBeRead) {
  const Uuid id = platform::random_uuid();
  change_metadata([&](project::ProjectMetadata& project) { project.workspace_task_id = id; });
  ASSERT_TRUE(platform::create_folders(folder / "records"));
  ASSERT_TRUE(platform::write_new_file(
      folder / "records/tasks.json",
      fmt::format(R"({{"tasks": {{"{}": {{"status": "paused"}}}}}})", id.text())));
  ASSERT_TRUE(tasks.adopt_projects());
  ASSERT_EQ(tasks.list()->size(), 1u);
  const TaskRecord own = tasks.list()->front();
  TaskStore later(folder / "records");
  ASSERT_TRUE(later.load());
  EXPECT_TRUE(later.find(own.task_id));
  EXPECT_TRUE(later.is_unreadable(id));
}

TEST_F(TaskProjects, AreThrownAwayWhereTheyCanBeHadBack) {
  ASSERT_TRUE(tasks.adopt_projects());
  const Uuid task = tasks.list()->front().task_id, id = garden.paths.id;
  const auto refusal = [&] { return tasks.delete_project(id).error().message; };
  {
    const auto generating =
        platform::FileLock::take(folder / "data/Merivon/generation.lock", platform::LockWait::kNo);
    EXPECT_EQ(refusal(), "任务运行期间不能删除项目");
  }
  EXPECT_EQ(tasks.delete_project(id, [] { return fail("TASK_BUSY", "an export"); }).error().message,
            "an export");
  EXPECT_EQ(tasks.delete_project(task).error().message, "项目索引中不存在该项目");
  change_metadata([](project::ProjectMetadata& project) { project.app_id = "another"; });
  EXPECT_EQ(refusal(), "目录没有 Torvane 所有权标记，拒绝删除");
  change_metadata([](project::ProjectMetadata& project) { project.app_id = project::kAppId; });
  EXPECT_TRUE(platform::is_file(garden.paths.root / "final.ply"));

  ASSERT_TRUE(tasks.delete_project(id));
  EXPECT_FALSE(platform::path_exists(garden.paths.root));
  EXPECT_TRUE(platform::is_file(garden.photos / "1.jpg")) << "the user's captures stay";
  EXPECT_TRUE(platform::is_file(folder / "data/Trash/files/garden/final.ply"));
  EXPECT_THAT(*platform::read_file(folder / "data/Trash/info/garden.trashinfo"),
              HasSubstr("Path=" + garden.paths.root.native() + "\nDeletionDate="));
  EXPECT_TRUE(project::load_project_index()->empty());
  const TaskRecord deleted = *tasks.find(task);
  EXPECT_TRUE(deleted.project_deleted);
  EXPECT_FALSE(deleted.project_path || deleted.result);

  std::filesystem::rename(folder / "data/Trash/files/garden", garden.paths.root);
  ASSERT_TRUE(platform::create_folders(folder / "another disk"));
  ASSERT_TRUE(platform::remove_tree(garden.paths.work_dir));
  std::filesystem::create_directory_symlink(folder / "another disk", garden.paths.work_dir);
  ASSERT_TRUE(project::restore_working_folders(garden.paths));
  ASSERT_TRUE(tasks.adopt_projects());
  const TaskRecord back = *tasks.find(task);
  EXPECT_FALSE(back.project_deleted);
  EXPECT_EQ(back.project_path, garden.paths.root);
  EXPECT_TRUE(back.result);
  EXPECT_EQ(tasks.list()->size(), 1u);
  EXPECT_TRUE(tasks.delete_project(id));
  EXPECT_TRUE(platform::list_folder(folder / "another disk")->empty()) << "its work goes along";

  // The folder went, but the catalog could not be saved.
  ASSERT_TRUE(project::upsert_indexed_project(id, garden.paths.root));
  EXPECT_TRUE(tasks.delete_project(id));
  EXPECT_TRUE(project::load_project_index()->empty());
}

TEST_F(TaskProjects, GoOnWhenTheyAreBackFromTheTrash) {
  change_metadata([](project::ProjectMetadata& project) {
    project.status = ProjectSummaryStatus::kCancelled;
    project.output.reset();
  });
  ASSERT_TRUE(platform::remove_file(garden.paths.root / "final.ply"));
  ASSERT_TRUE(tasks.adopt_projects());
  const TaskRecord task = tasks.list()->front();
  ASSERT_TRUE(tasks.delete_project(garden.paths.id));
  EXPECT_EQ(tasks.continue_run(task.task_id, *task.run_id).error().code, "INVALID_DATA");
  std::filesystem::rename(folder / "data/Trash/files/garden", garden.paths.root);
  const auto started = tasks.continue_run(task.task_id, *task.run_id);
  EXPECT_TRUE(started) << started.error().text();
  tasks.wait_until_idle();
}

}  // namespace
}  // namespace torvane::tasks
