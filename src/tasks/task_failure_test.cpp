#include "tasks/task_failure.h"

#include <gmock/gmock.h>

#include <csignal>

#include "base/failure_name.h"
#include "engines/engine_failure_signals.h"
#include "json/json.h"
#include "pipeline/inputs/input_paths.h"
#include "platform/files.h"
#include "platform/temporary_folder.h"
#include "wording/failure.h"

namespace torvane::tasks {
namespace {

wording::Failure told(const TaskError& kept) {
  return wording::explain({kept.code, kept.message, kept.facts}, wording::Language::kEnglish);
}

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
  for (const auto& [file, own] : files) {
    const TaskError kept = describe_failure(Error::io(EACCES, file), task);
    EXPECT_EQ(kept.message, "文件读写失败：Permission denied");
    EXPECT_EQ(kept.facts->file, own.native());
  }

  const auto damaged = describe_failure(Error::unparsable("x").about(project / "state.json"), task);
  EXPECT_EQ(told(damaged).sentence, "A file of the project is damaged: " + project.native());

  // What is missing is the room, and the user may have several disks.
  const Error full = Error::io(IoKind::kStorageFull, "database or disk is full");
  EXPECT_EQ(told(describe_failure(full, task)).sentence, "The disk is full: " + project.native());

  // As when its drive was taken away.
  task.stage = PipelineStage::kMatching;
  ASSERT_TRUE(platform::remove_tree(project));
  for (const Error& error : {Error::message("An engine has ended"), Error::io(EACCES, project)}) {
    EXPECT_EQ(told(describe_failure(error, task)).sentence,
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
  const EngineFailure killed = engines::describe_engine_failure(
      PipelineEngine::kBrush, "train",
      {.termination = ProcessTermination::signalled(SIGKILL, false)}, {});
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
      {Error::coded("INPUT_CHANGED", "x").about("/a/garden.mp4"),
       "The files have changed: /a/garden.mp4",
       {kLookAgain, kContinue}},
  };
  for (const auto& [error, sentence, actions] : cases) {
    const auto explained = told(describe_failure(error, TaskRecord()));
    EXPECT_EQ(explained.sentence, sentence);
    EXPECT_EQ(explained.actions, actions);
  }
  const Error advised = Error::coded("INPUT_CHANGED").with_advice("Or put it back.");
  EXPECT_THAT(told(describe_failure(advised, TaskRecord())).next_step,
              testing::EndsWith("\nOr put it back."));
}

}  // namespace
}  // namespace torvane::tasks
