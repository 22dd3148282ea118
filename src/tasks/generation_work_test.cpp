#include "tasks/generation_work.h"

#include <gmock/gmock.h>

#include "base/failure_name.h"
#include "engines/scripted_engines.h"
#include "json/file.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/publication/test_source.h"
#include "pipeline/reshoot/base_project/inspection.h"
#include "platform/random.h"
#include "project/catalog.h"
#include "project/project_documents.h"

namespace torvane::tasks {
namespace {

class GenerationTasks : public engines::ScriptedEngines {};

TEST_F(GenerationTasks, KeepTheirProjectWhenTheRoadEnds) {
  ready_engines();  // which can't look at a video
  ASSERT_TRUE(platform::write_new_file(folder / "garden.mp4", ""));
  TaskService tasks(*generation_setup(folder / "records", engines));
  const auto created =
      tasks.create({.input_path = folder / "garden.mp4", .projects_root = folder / "projects"});
  ASSERT_TRUE(created) << created.error().text();
  ASSERT_TRUE(tasks.start(created->task_id));
  tasks.wait_until_idle();

  TaskRecord task = *tasks.find(created->task_id);
  EXPECT_EQ(task.status, TaskStatus::kFailed);
  EXPECT_EQ(task.runs[0].last_engine, PipelineEngine::kFfmpeg);
  ASSERT_TRUE(task.project_path);
  EXPECT_EQ(project::read_verified_metadata(*task.project_path, *task.project_id)->status,
            ProjectSummaryStatus::kFailed);
  EXPECT_EQ(task.actual_configuration->find("quality")->string()->c_str(), std::string("fast"));

  EXPECT_TRUE(tasks.resume_project(*task.project_id)->started);
  tasks.wait_until_idle();
  EXPECT_EQ(tasks.find(task.task_id)->runs.size(), 2u);
  EXPECT_EQ(platform::list_folder(folder / "projects")->size(), 1u);
  EXPECT_EQ(tasks.resume_project(platform::random_uuid()).error().code, "TASK_NOT_FOUND");

  // The user has moved the project, and the catalog knows it.
  const Path moved = folder / "moved";
  ASSERT_TRUE(platform::move_new(*task.project_path, moved));
  ASSERT_TRUE(project::upsert_indexed_project(*task.project_id, moved));
  const auto again = tasks.resume_project(*task.project_id);
  EXPECT_TRUE(again && again->started) << again.error().text();
  tasks.wait_until_idle();
  EXPECT_EQ(tasks.find(task.task_id)->project_path, moved);

  // A later version has worked in it: nothing of what it has written is lost.
  auto state = *json::read_file<json::Value>(moved / "state.json");
  state.set("baPolicyVersion", 2);
  state.set("news", "of then");
  const std::string later = *json::compact_text(state);
  ASSERT_TRUE(platform::remove_file(moved / "state.json"));
  ASSERT_TRUE(platform::write_new_file(moved / "state.json", later));
  const auto refused = tasks.resume_project(*task.project_id);
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().code, "INVALID_DATA");
  EXPECT_TRUE(is_named(*refused.error().cause, FailureName::kOtherVersion));
  EXPECT_EQ(platform::read_file(moved / "state.json"), later);

  ASSERT_TRUE(platform::remove_file(moved / "state.json"));
  ASSERT_TRUE(platform::write_new_file(moved / "state.json", "{"));
  const auto damaged = tasks.resume_project(*task.project_id);
  ASSERT_FALSE(damaged);
  EXPECT_EQ(damaged.error().code, "INVALID_DATA");
  EXPECT_THAT(damaged.error().message,
              testing::HasSubstr("operation=read_retry_state; path_role=project_state"));
  const json::Value details = *json::read<json::Value>(*damaged.error().details);
  EXPECT_EQ(*details.at("/preparation/operation")->string(), "read_retry_state");
  EXPECT_EQ(details.at("/preparation/preparationId")->string()->size(), 36u);
  EXPECT_TRUE(details.at("/pipelineError/failureId"));
}

TEST_F(GenerationTasks, AreMadeOfWhatTheUserHasConfirmed) {
  ready_engines();
  const Path photos = folder / "photos";
  ASSERT_TRUE(platform::create_folders(photos));
  for (const char* name : {"0.jpg", "1.jpg"})
    ASSERT_TRUE(platform::write_new_file(photos / name, media::fixtures::jpeg({40, 30})));
  TaskService tasks(*generation_setup(folder / "records", engines));
  TaskRequest request{.input_path = photos, .projects_root = folder / "projects"};
  const auto created = [&](const pipeline::GenerationInputs& inputs) {
    request.parameters = json::Object{{"inputs", *json::to_value(inputs)}};
    const auto task = tasks.create(request);
    return task ? "" : task.error().code;
  };
  pipeline::GenerationInputs inputs = pipeline::single_input(photos);
  EXPECT_EQ(created(inputs), "CONFIRMATION_REQUIRED");
  auto& capture = std::get<pipeline::CaptureInputs>(inputs.value).items[0];
  capture.confirmed_small_images = true;
  EXPECT_EQ(created(inputs), "");
  capture.identity = "of other photos";
  EXPECT_EQ(created(inputs), "INPUT_CHANGED");

  request.parameters.reset();
  const auto named_only = tasks.create(request);
  ASSERT_TRUE(named_only) << named_only.error().text();
  ASSERT_TRUE(tasks.start(named_only->task_id));
  tasks.wait_until_idle();
  const TaskRecord task = *tasks.find(named_only->task_id);
  EXPECT_EQ(task.runs[0].last_engine, PipelineEngine::kColmap) << task.error->message;
}

TEST_F(GenerationTasks, AddCapturesToTheProjectThatTheUserHasSeen) {
  ready_engines();
  const pipeline::TestSource garden(folder);
  const Path capture = folder / "new";
  for (const char* name : {"0.jpg", "1.jpg"})
    garden.write(capture / name, media::fixtures::jpeg({40, 30}));
  const auto seen = *pipeline::inspect_base_project(garden.paths.id, {});
  const pipeline::ReshootOptions options{
      .camera_relation = CameraRelation::kSame,
      .source_identity = seen.source_identity,
      .input_identity = *pipeline::compute_input_identity(
          pipeline::CaptureFiles{pipeline::ImageFolder{capture}})};
  TaskService tasks(*generation_setup(folder / "records", engines));
  TaskRequest request{.input_path = capture,
                      .projects_root = folder / "projects",
                      .parameters = json::Object{{"source_project_id", garden.paths.id.text()}}};
  EXPECT_EQ(tasks.create(request).error().code, "CONFIRMATION_REQUIRED") << "how is not said";
  request.parameters->set("reshootOptions", *json::to_value(options));
  const auto created = tasks.create(request);
  ASSERT_TRUE(created) << created.error().text();
  EXPECT_EQ(created->task_kind, "reshoot");
  ASSERT_TRUE(tasks.start(created->task_id));
  tasks.wait_until_idle();
  const TaskRecord task = *tasks.find(created->task_id);
  ASSERT_TRUE(task.project_path) << task.error->message;
  EXPECT_EQ(project::read_verified_metadata(*task.project_path, *task.project_id)->name,
            "garden_补拍");

  std::filesystem::last_write_time(garden.paths.root / "final.ply", {});
  EXPECT_EQ(tasks.create(request).error().code, "INPUT_CHANGED");
  EXPECT_EQ(tasks.list()->size(), 1u);
}

}  // namespace
}  // namespace torvane::tasks
