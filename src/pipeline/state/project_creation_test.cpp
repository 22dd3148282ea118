#include "pipeline/state/project_creation.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "base/threads.h"
#include "json/file.h"
#include "media/pictures/picture_fixtures.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/state/run_documents.h"
#include "platform/random.h"
#include "platform/temporary_folder.h"
#include "project/catalog.h"
#include "project/folders.h"
#include "project/project_documents.h"

namespace torvane::pipeline {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

class ProjectCreation : public testing::Test {
 protected:
  ProjectCreation() {
    setenv("XDG_DATA_HOME", (temporary.path() / "data").c_str(), 1);
    const Uuid task = platform::random_uuid();
    project.name = "Garden Walk";
    project.projects_root = root;
    project.intent = project::ProjectCreationIntent{.camera_grouping_policy_version = 2,
                                                    .intent_id = task,
                                                    .project_id = platform::random_uuid(),
                                                    .task_id = task,
                                                    .creating_run_id = platform::random_uuid(),
                                                    .project_path = root / "project-1",
                                                    .request_identity = "{}"};
  }
  platform::TemporaryFolder temporary;
  const Path root = temporary.path() / "projects";
  NewProject project;
};

// Runs the work in a process that is killed before its system call of this number. False when the
// work has ended before.
bool killed_before_call(int number, const std::function<void()>& work) {
  const pid_t child = ::fork();
  if (child == 0) {
    ::ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
    ::raise(SIGSTOP);
    work();
    _exit(0);
  }
  int status = 0;
  ::waitpid(child, &status, 0);
  for (int stop = 0; WIFSTOPPED(status); ++stop) {
    if (stop == 2 * number) {  // each call stops the process before and after
      ::kill(child, SIGKILL);
      ::waitpid(child, &status, 0);
      return true;
    }
    ::ptrace(PTRACE_SYSCALL, child, nullptr, nullptr);
    ::waitpid(child, &status, 0);
  }
  return false;
}

TEST_F(ProjectCreation, EndsInOneProjectWhereverItWasInterrupted) {
  std::set<std::vector<std::string>> interrupted;  // what the folder held
  int calls = 0;
  while (killed_before_call(++calls, [&] { (void)create_project_folder(project, {}); })) {
    const Path folder = project.intent->project_path;
    interrupted.insert(platform::list_folder(folder).value_or(std::vector<std::string>()));

    const auto created = create_project_folder(project, {});
    ASSERT_TRUE(created) << "call " << calls << ": " << created.error().text();
    ASSERT_THAT(*platform::list_folder(root), ElementsAre("project-1"));
    ASSERT_EQ(project::read_verified_metadata(folder, project.intent->project_id)->name,
              "Garden Walk");
    ASSERT_EQ(load_pipeline_state(created->paths)->creation->intent.task_id,
              project.intent->task_id);
    ASSERT_FALSE(platform::path_exists(folder / (".creation-" + project.intent->intent_id.text())));
    const auto again = create_project_folder(project, {});
    ASSERT_TRUE(again && again->adopted);
    ASSERT_EQ(again->metadata.created_at, created->metadata.created_at);
    ASSERT_TRUE(platform::remove_tree(root));
  }
  if (calls == 1) GTEST_SKIP() << "this machine allows no tracing";
  EXPECT_GT(interrupted.size(), 8u) << "folders, documents and marker come one after the other";
}

TEST_F(ProjectCreation, LeavesAloneWhatOthersHavePutThere) {
  const Path folder = project.intent->project_path;
  ASSERT_TRUE(platform::create_folders(folder));
  ASSERT_TRUE(platform::write_new_file(folder / "photo.jpg", "x"));
  EXPECT_EQ(create_project_folder(project, {}).error().detail(),
            "Project creation binding mismatch");
  EXPECT_THAT(*platform::list_folder(folder), ElementsAre("photo.jpg"));

  ASSERT_TRUE(platform::remove_tree(folder));
  ASSERT_TRUE(create_project_folder(project, {}));
  project.intent->request_identity = "{\"quality\":\"high\"}";
  EXPECT_FALSE(create_project_folder(project, {})) << "the project of another request";
  project.intent.reset();
  project.folder = folder;
  EXPECT_FALSE(create_project_folder(project, {})) << "a second project in one folder";
}

TEST_F(ProjectCreation, KeepsFinishedStagesOfABoundProject) {
  const auto created = create_project_folder(project, {});
  PipelineStateFile state = *load_pipeline_state(created->paths);
  EXPECT_EQ(state.camera_grouping_policy_version, 2u);
  state.creation->ready = true;
  state.features_complete = true;
  ASSERT_TRUE(save_pipeline_state(created->paths, state));
  EXPECT_TRUE(create_project_folder(project, {})->adopted);
  EXPECT_TRUE(load_pipeline_state(created->paths)->features_complete);
}

TEST_F(ProjectCreation, StartsFromAVideo) {
  const Path video = temporary.path() / "Garden: Walk.mp4";
  ASSERT_TRUE(platform::write_new_file(video, "x"));
  project.intent.reset();
  project.name.clear();
  project.register_in_catalog = true;
  const auto create = [&](const Path& path, std::optional<std::string> identity = {}) {
    return create_project_from_source({VideoFile{path}}, identity, project, {});
  };
  const auto made = create(video, *compute_input_identity({VideoFile{video}}));
  ASSERT_TRUE(made) << made.error().text();
  EXPECT_EQ(made->metadata.name, "Garden: Walk");
  EXPECT_TRUE(made->paths.root.native().ends_with("_Garden_ Walk"));
  EXPECT_EQ(made->metadata.source_path, video) << "used where it lies";
  EXPECT_EQ(project::find_index_entry(made->metadata.id)->path, made->paths.root);

  EXPECT_TRUE(create(video.native() + "x").error().is_not_found());
  EXPECT_EQ(create("/dev/null").error().kind(), Error::Kind::kUnsupportedPath);
  EXPECT_EQ(create(video, "x").error().detail(), "素材文件已发生变化，请重新分析后再生成");
  EXPECT_THAT(*platform::list_folder(root), SizeIs(1)) << "a refusal leaves no folder";
}

TEST_F(ProjectCreation, CallsAPhonesCaptureByItsTitle) {
  const Path capture = temporary.path() / "20270131-101500_Teapot_1a2b3c4d";
  ASSERT_TRUE(platform::create_folders(capture / "cutout"));
  for (const char* name : {"cutout/a.png", "cutout/b.png"})
    ASSERT_TRUE(platform::write_new_file(capture / name, media::fixtures::png({64, 48})));
  ASSERT_TRUE(platform::write_new_file(capture / "IMG_1.mp4", "x"));
  project.intent.reset();
  project.name.clear();
  const auto names = [&] {
    std::vector<std::string> names;
    for (const CaptureFiles& source : std::initializer_list<CaptureFiles>{
             {ImageFolder{capture / "cutout"}}, {VideoFile{capture / "IMG_1.mp4"}}})
      names.push_back(create_project_from_source(source, {}, project, {})->metadata.name);
    return names;
  };
  EXPECT_THAT(names(), ElementsAre("cutout", "IMG_1"));
  ASSERT_TRUE(platform::write_new_file(capture / ".torvane-session.json", R"({"title":"Teapot"})"));
  EXPECT_THAT(names(), ElementsAre("Teapot", "Teapot"));
}

TEST_F(ProjectCreation, ProjectsMadeAtTheSameMomentGetFoldersOfTheirOwn) {
  project.intent.reset();
  project.folder_name = "walk";
  ASSERT_TRUE(parallel_for(
      16, {},
      [&](size_t) -> Result<> {
        TRY(create_project_folder(project, {}));
        return {};
      },
      8));
  EXPECT_THAT(*platform::list_folder(root), SizeIs(16));
}

TEST_F(ProjectCreation, UsesPhotosWhereTheyLie) {
  const Path photos = temporary.path() / "photos", link = temporary.path() / "link";
  ASSERT_TRUE(platform::create_folders(photos));
  for (const char* name : {"a.png", "b.png"})
    ASSERT_TRUE(platform::write_new_file(photos / name, media::fixtures::png({64, 48})));
  std::filesystem::create_directory_symlink(photos, link);
  project.intent.reset();
  const std::pair<CaptureFiles, std::optional<Path>> sources[] = {
      {{ImageFolder{photos}}, photos},
      {{ImageFolder{link}}, link},
      {{ImageFiles{{photos / "a.png", photos / "b.png"}}}, std::nullopt}};
  for (const auto& [source, path] : sources) {
    std::vector<std::string> steps;
    const auto made = create_project_from_source(
        source, {}, project, {}, {},
        [&](uint64_t done, uint64_t total) { steps.push_back(fmt::format("{}/{}", done, total)); });
    ASSERT_TRUE(made) << made.error().text();
    EXPECT_THAT(steps, ElementsAre("0/2", "1/2", "2/2"));
    EXPECT_EQ(made->metadata.source_path, path);
    EXPECT_EQ(made->metadata.input_type, ProjectInputType::kImages);
    EXPECT_THAT(*platform::list_folder(made->paths.source_dir), SizeIs(0));
    EXPECT_EQ(load_pipeline_state(made->paths)->image_sequence->width, 64u);
  }
}

}  // namespace
}  // namespace torvane::pipeline
