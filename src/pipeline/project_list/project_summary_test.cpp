#include "pipeline/project_list/project_summary.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "pipeline/estimates/runtime_history.h"
#include "pipeline/state/project_creation.h"
#include "pipeline/state/run_documents.h"
#include "platform/random.h"
#include "platform/temporary_folder.h"
#include "project/app_settings.h"
#include "project/catalog.h"
#include "project/document.h"
#include "project/folders.h"

namespace torvane::pipeline {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class ProjectLists : public testing::Test {
 protected:
  ProjectLists() {
    setenv("XDG_DATA_HOME", (temporary.path() / "data").c_str(), 1);
    EXPECT_TRUE(project::update_app_settings([&](project::AppSettings& settings) {
      settings.projects_root = root;
      return true;
    }));
  }
  // A project that was finished so many minutes after the first one.
  CreatedProject finished(const std::string& name, int minutes) {
    CreatedProject made =
        *create_project_folder({.name = name, .folder_name = name, .projects_root = root}, {});
    made.metadata.status = ProjectSummaryStatus::kCompleted;
    made.metadata.completed_at = Time() + std::chrono::minutes(minutes);
    made.metadata.duration_ms = 60'000 * minutes;
    made.metadata.output =
        project::ProjectOutput{.final_ply = "final.ply", .file_size = 5, .input_images = 7};
    EXPECT_TRUE(platform::write_new_file(made.paths.root / "final.ply", "model"));
    EXPECT_TRUE(project::save_project_metadata(made.paths, made.metadata));
    return made;
  }
  std::vector<std::string> listed() {
    std::vector<std::string> names;
    const ProjectOverview overview = *build_project_overview();
    for (const ProjectSummary& summary : overview.projects) names.push_back(summary.name);
    return names;
  }
  platform::TemporaryFolder temporary;
  const Path root = temporary.path() / "projects";
};

TEST_F(ProjectLists, FindWhatLiesInTheProjectsRoot) {
  EXPECT_THAT(listed(), IsEmpty());
  const auto a = finished("a", 1), b = finished("b", 2);
  EXPECT_THAT(listed(), ElementsAre("b", "a"));
  EXPECT_EQ(project::find_index_entry(a.metadata.id)->path, a.paths.root);

  std::filesystem::rename(a.paths.root, root / "moved");
  EXPECT_THAT(listed(), ElementsAre("b", "a"));
  EXPECT_EQ(project::find_index_entry(a.metadata.id)->path, root / "moved");

  ASSERT_TRUE(project::write_project_json_atomically(b.paths.project_file, "{"));
  EXPECT_THAT(listed(), ElementsAre("a")) << "one damaged project hides no other";
  EXPECT_EQ(project::load_project_index()->size(), 2u) << "and is not forgotten";
  const auto is_told = [&] {
    return *find_unreadable_projects() == std::vector{UnreadableProject{b.paths.project_file}};
  };
  EXPECT_TRUE(is_told());
  ASSERT_TRUE(platform::remove_file(b.paths.project_file));
  EXPECT_FALSE(is_told()) << "it may come back";
  ASSERT_TRUE(platform::create_folders(b.paths.project_file));
  EXPECT_TRUE(is_told());

  EXPECT_EQ(build_project_overview()->projects_root_missing, std::nullopt);
  std::filesystem::rename(root, temporary.path() / "another drive");
  EXPECT_EQ(build_project_overview()->projects_root_missing, true);
}

// As imported models, which no task remembers, come back from the trash.
TEST_F(ProjectLists, FindWhatLiesWhereProjectsWereMadeBefore) {
  finished("a", 1);
  ASSERT_TRUE(project::update_app_settings([&](project::AppSettings& settings) {
    settings.projects_root = temporary.path() / "new";
    return true;
  }));
  EXPECT_THAT(listed(), ElementsAre("a"));
  EXPECT_EQ(project::load_project_index()->size(), 1u);
}

TEST_F(ProjectLists, LeaveOutWhatIsStillBeingCreated) {
  const Uuid task = platform::random_uuid();
  const project::ProjectCreationIntent intent = {.intent_id = task,
                                                 .project_id = platform::random_uuid(),
                                                 .task_id = task,
                                                 .project_path = root / "new"};
  const auto made = *create_project_folder({.name = "new", .intent = intent}, {});
  EXPECT_THAT(listed(), IsEmpty());
  PipelineStateFile state = *load_pipeline_state(made.paths);
  state.creation->ready = true;
  ASSERT_TRUE(save_pipeline_state(made.paths, state));
  EXPECT_THAT(listed(), ElementsAre("new"));

  // One without an intent that was interrupted before its end.
  const auto half = *create_project_folder(
      {.name = "half", .folder_name = "half", .projects_root = root, .workspace_task_id = task},
      {});
  ASSERT_TRUE(
      platform::write_new_file(project::creation_marker(half.paths.root, half.paths.id), ""));
  EXPECT_THAT(listed(), ElementsAre("new"));
}

TEST_F(ProjectLists, SayWhenAModelIsNotTheRecordedOne) {
  const auto made = finished("a", 1);
  auto summary = *build_project_summary(made.metadata, made.paths.root);
  EXPECT_EQ(summary.status, ProjectSummaryStatus::kCompleted);
  EXPECT_EQ(summary.final_ply, made.paths.root / "final.ply");
  ASSERT_TRUE(project::write_project_json_atomically(made.paths.root / "final.ply", "half"));
  summary = *build_project_summary(made.metadata, made.paths.root);
  EXPECT_EQ(summary.status, ProjectSummaryStatus::kInterrupted);
  EXPECT_EQ(summary.failure_message, "完成记录与 final.ply 不一致，可以继续任务以修复结果");
}

TEST_F(ProjectLists, FinishedRunsAreTheHistoryOfEstimates) {
  const auto a = finished("a", 3);
  ASSERT_TRUE(project::upsert_indexed_project(a.metadata.id, a.paths.root));
  ASSERT_TRUE(project::upsert_indexed_project(platform::random_uuid(), "/gone"));
  PipelineStateFile state = *load_pipeline_state(a.paths);
  state.video = engines::VideoInfo{.width = 1920};
  ASSERT_TRUE(save_pipeline_state(a.paths, state));
  const auto runs = *collect_runtime_history();
  ASSERT_EQ(runs.size(), 1u);
  EXPECT_EQ(runs[0].frame_count, 7u);
  EXPECT_EQ(runs[0].duration_ms, 180'000u);
  EXPECT_EQ(runs[0].working_width, 1920u);

  // A 360° capture has no plan, but frames of a size of their own.
  state.video.reset();
  state.inputs.emplace().sources = {{.id = "a", .working_dimensions = {{3072, 1536}}}};
  ASSERT_TRUE(save_pipeline_state(a.paths, state));
  EXPECT_EQ((*collect_runtime_history())[0].working_width, 3072u);
}

}  // namespace
}  // namespace torvane::pipeline
