#include "tasks/task_failure.h"

#include <gmock/gmock.h>

#include <csignal>

#include "base/failure_name.h"
#include "json/json.h"
#include "pipeline/inputs/input_paths.h"
#include "platform/files.h"
#include "platform/temporary_folder.h"
#include "wording/failure.h"

namespace torvane::tasks {
namespace {

TEST(TaskFailure, NamesTheUsersOwnFile) {
  const platform::TemporaryFolder temporary;
  const Path photos = temporary.path() / "photos", project = temporary.path() / "project";
  for (const Path& folder : {photos, project}) ASSERT_TRUE(platform::create_folders(folder));
  for (const char* name : {"IMG_0004.jpg", "IMG_0005.jpg"})
    ASSERT_TRUE(platform::write_new_file(photos / name, name));
  const Path working = project / "b0_s0000_frame_0000000001.jpg";
  ASSERT_TRUE(platform::link_or_copy_new(photos / "IMG_0005.jpg", working));
  ASSERT_TRUE(platform::write_new_file(project / "database.db", ""));

  const auto captures = pipeline::classify_input_paths({photos});
  ASSERT_TRUE(captures);
  TaskRecord task;
  task.project_path = project;
  task.request_parameters = json::Object();
  task.request_parameters->set(
      "inputs",
      json::to_value(pipeline::GenerationInputs{pipeline::CaptureInputs{.items = *captures}})
          .value());

  const std::pair<Path, Path> files[] = {{working, photos / "IMG_0005.jpg"},
                                         {project / "database.db", project},
                                         {project / "gone.jpg", project},
                                         {photos, photos}};
  for (const auto& [file, told] : files)
    EXPECT_EQ(
        describe_failure(Error::io(EACCES, file), task).message,
        "文件读写失败：Permission denied\npath=" + told.native() + "\nfound=PermissionDenied");

  const auto damaged = describe_failure(Error::unparsable("x").about(project / "state.json"), task);
  EXPECT_EQ(wording::explain({.code = damaged.code, .message = damaged.message},
                             wording::Language::kEnglish)
                .sentence,
            "A file of the project is damaged: " + project.native());

  // What is missing is the room, and the user may have several disks.
  const Error full = Error::io(IoKind::kStorageFull, "database or disk is full");
  EXPECT_EQ(describe_failure(full, task).message,
            full.text() + "\npath=" + project.native() + "\nfound=StorageFull");

  // As when its drive was taken away.
  task.stage = PipelineStage::kMatching;
  ASSERT_TRUE(platform::remove_tree(project));
  for (const Error& error : {Error::message("An engine has ended"), Error::io(EACCES, project)}) {
    const auto lost = describe_failure(error, task);
    EXPECT_EQ(
        wording::explain({.code = lost.code, .message = lost.message}, wording::Language::kEnglish)
            .sentence,
        "This file or folder can't be found: " + project.native());
  }
}

TEST(TaskFailure, OfARunThatCouldNotBeginNamesTheDamagedFile) {
  const Error damaged = Error::unparsable("x").about("/a/state.json");
  EXPECT_EQ(
      wording::explain(run_failure_error(damaged, {}, {}), wording::Language::kEnglish).sentence,
      "A file of the project is damaged: /a/state.json");
}

TEST(TaskFailure, KeepsWhatHelps) {
  using enum wording::FailureAction;
  EngineFailure killed{.engine = PipelineEngine::kBrush, .step = "train"};
  killed.termination = ProcessTermination::signalled(SIGKILL, false);
  const struct {
    Error error;
    std::string sentence;
    std::vector<wording::FailureAction> actions;
  } cases[] = {
      {Error::io(IoKind::kStorageFull, "database or disk is full"),
       "The disk is full.",
       {kShowFolder, kContinue}},
      {Error::engine_failed(killed),
       "The system has ended an engine, most likely because memory ran out.",
       {kContinue, kNewCapture, kShowLog}},
      {named(FailureName::kUnusableCaptures, Error::message("图片之间没有足够的重叠")),
       "图片之间没有足够的重叠.",
       {kNewCapture}},
      {Error::message("INPUT_CHANGED: x").about("/a/garden.mp4"),
       "The files have changed: /a/garden.mp4",
       {kLookAgain, kContinue}},
  };
  for (const auto& [error, sentence, actions] : cases) {
    const auto kept = describe_failure(error, TaskRecord());
    const auto told = wording::explain(
        {.code = kept.code, .message = kept.message, .classification = kept.classification},
        wording::Language::kEnglish);
    EXPECT_EQ(told.sentence, sentence);
    EXPECT_EQ(told.actions, actions);
  }
  const Error advised = Error::message("INPUT_CHANGED").with_advice("Or put it back.");
  const auto kept = describe_failure(advised, TaskRecord());
  EXPECT_THAT(
      wording::explain({.code = kept.code, .message = kept.message}, wording::Language::kEnglish)
          .next_step,
      testing::EndsWith("\nOr put it back."));
}

}  // namespace
}  // namespace torvane::tasks
