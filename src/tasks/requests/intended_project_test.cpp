#include "tasks/requests/intended_project.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/random.h"

namespace torvane::tasks {
namespace {

TEST(CreationIntent, BindsTheProjectToItsRequest) {
  TaskRecord task;
  task.task_id = platform::random_uuid();
  task.input_path = "/家/a.mp4";
  task.projects_root = "/projects";
  task.ba_policy_version = 0;
  task.brush_execution_options = engines::BrushExecutionOptions{};
  const Uuid run = platform::random_uuid();
  const auto intent = *build_creation_intent(task, run);
  EXPECT_EQ(intent.intent_id, task.task_id);
  EXPECT_EQ(intent.request_identity,
            R"({"inputPath":"/家/a.mp4","quality":"fast","ordinaryImagePreparationVersion":null,)"
            R"("cameraGroupingPolicyVersion":null,"baPolicyVersion":0,)"
            R"("brushExecutionOptions":{"version":1,"alpha":"runtimeDefault"}})");
  EXPECT_THAT(intent.project_path.native(),
              testing::MatchesRegex("/projects/project-[0-9]{8}-[0-9]{6}"));
  task.task_kind = "reshoot";
  EXPECT_TRUE(
      build_creation_intent(task, run)->project_path.native().starts_with("/projects/reshoot-"));
  task.projects_root = "/\xff";
  EXPECT_EQ(build_creation_intent(task, run).error().detail(),
            "path contains invalid UTF-8 characters");
}

}  // namespace
}  // namespace torvane::tasks
