#include "mcp/task_tools.h"

#include "mcp/task_view.h"
#include "mcp/test_agent.h"
#include "pipeline/publication/test_source.h"
#include "project/document.h"
#include "tasks/generation_lock.h"

namespace torvane::mcp {
namespace {

class TaskTools : public Agent {
 protected:
  Value with_task(const Uuid& id) const { return Object{{"task_id", id.text()}}; }
};

TEST_F(TaskTools, RunATaskAndTellOfIt) {
  const Uuid id = add_task(add_video());
  const Value status = use("get_app_status");
  EXPECT_EQ(*status.find("can_start_task"), Value(true));
  EXPECT_EQ(status.find("capabilities")->array()->size(), 16u);

  const Value started = use("start_task", with_task(id));
  EXPECT_EQ(*started.find("accepted"), Value(true)) << *json::compact_text(started);
  tasks.wait_until_idle();
  const Value task = use("get_task_status", with_task(id));
  EXPECT_EQ(*task.find("status"), Value("completed"));
  EXPECT_EQ(task.at("/result/splat_count")->number(), 7);
  EXPECT_EQ(use("read_task_logs", with_task(id)).find("run_id")->string()->size(), 36u);
  for (const char* hidden : {"recent_events", "client_request_id", "request_parameters"})
    EXPECT_FALSE(task.find(hidden)) << hidden;

  Value earlier = with_task(id);
  earlier.set("run_id", *task.find("task_id"));
  EXPECT_THAT(*use("cancel_task", earlier).at("/error/message")->string(),
              testing::StartsWith("That is not the task's latest run, so nothing was cancelled."));

  // What was trained with one card is not said to have been trained with another.
  const std::string revision = *json::compact_text(*task.find("revision"));
  Value again = with_task(id);
  again.set("expected_run_id", *task.find("task_id"));
  EXPECT_NE(refusal("resume_task", *json::compact_text(again)), "");
  EXPECT_EQ(*use("start_task", with_task(id)).find("accepted"), Value(false));
  EXPECT_EQ(*json::compact_text(*use("get_task_status", with_task(id)).find("revision")), revision);
}

class FailingRun : public Agent {
 protected:
  FailingRun()
      : Agent([](const auto& order, auto& run) -> Result<pipeline::PipelineResult> {
          TRY(tasks::road(order, run));
          return fail("COLMAP: no overlap");
        }) {}
};

TEST_F(FailingRun, TellsBesideItsLogsWhatWasWrong) {
  const Value task = Object{{"task_id", add_task(add_video()).text()}};
  EXPECT_EQ(*use("start_task", task).find("accepted"), Value(true));
  tasks.wait_until_idle();
  const Value status = use("get_task_status", task), logs = use("read_task_logs", task);
  ASSERT_TRUE(status.at("/error/message")) << *json::compact_text(status);
  ASSERT_TRUE(logs.find("error")) << *json::compact_text(logs);
  EXPECT_EQ(*logs.find("error"), *status.find("error"));

  const Value again = use("start_task", task);
  EXPECT_EQ(*again.find("accepted"), Value(false));
  EXPECT_THAT(*again.find("note")->string(), testing::HasSubstr("resume_task"));
  Value next = task;
  next.set("expected_run_id", *again.find("run_id"));
  EXPECT_EQ(*use("resume_task", next).find("accepted"), Value(true));
  tasks.wait_until_idle();
  EXPECT_EQ(*use("get_task_status", task).find("earlier_runs"),
            Value(Array{Object{{"code", *status.at("/error/code")},
                               {"run_id", *again.find("run_id")},
                               {"status", "failed"}}}));
}

TEST_F(FailingRun, NamesADamagedFile) {
  const Uuid id = add_task(add_video());
  use("start_task", Object{{"task_id", id.text()}});
  tasks.wait_until_idle();
  const auto task = tasks.find(id);
  ASSERT_TRUE(task && task->project_path && task->run_id);
  const Path state = *task->project_path / "state.json";
  EXPECT_TRUE(project::write_project_json_atomically(state, "{"));
  const Value refused =
      use("resume_task", Object{{"task_id", id.text()}, {"expected_run_id", task->run_id->text()}});
  EXPECT_THAT(*refused.at("/error/message")->string(), testing::HasSubstr(state.native()));
}

TEST_F(TaskTools, NameTheRunThatIsMeant) {
  Value never_run = with_task(add_task(add_video()));
  for (const auto& [tool, run] :
       {std::pair{"cancel_task", "run_id"}, {"resume_task", "expected_run_id"}}) {
    Value request = never_run;
    request.set(run, *never_run.find("task_id"));
    const Value refused = use(tool, request);
    EXPECT_EQ(*refused.at("/error/code"), Value("STALE_RUN_ID"));
    EXPECT_THAT(*refused.at("/error/message")->string(),
                testing::StartsWith("The task has not run yet.\n"));
  }
}

TEST_F(TaskTools, ReadOnlyWhatTheUserHasOpened) {
  const Path video = folder / "private.mp4";
  EXPECT_TRUE(platform::write_new_file(video, "x"));
  const Uuid id = add_task(video);
  EXPECT_EQ(refusal("start_task", *json::compact_text(with_task(id))), "PATH_NOT_AUTHORIZED");
}

TEST_F(TaskTools, SayThatAnotherProgramGenerates) {
  const Value task = with_task(add_task(add_video()));
  const auto lock = tasks::take_generation_lock(folder / "application/generation.lock");
  ASSERT_TRUE(lock);
  const Value refused = use("start_task", task);
  EXPECT_EQ(*refused.at("/error/code"), Value("TASK_BUSY"));
  EXPECT_THAT(*refused.at("/error/message")->string(),
              testing::StartsWith("Another model is being made"));
}

TEST_F(TaskTools, SayThatAModelWasDeleted) {
  const pipeline::TestSource source(folder / "source");
  source.change_state([&](pipeline::PipelineStateFile& state) {
    auto& intent = state.creation.emplace().intent;
    intent.project_id = source.paths.id;
    intent.project_path = source.paths.root;
  });
  ASSERT_TRUE(tasks.adopt_projects());
  const Value before = use("list_tasks").find("tasks")->array()->at(0);
  EXPECT_EQ(*before.find("project_deleted"), Value(false));
  ASSERT_TRUE(tasks.delete_project(source.paths.id));
  const Value task = with_task(*Uuid::parse(*before.find("task_id")->string()));
  EXPECT_EQ(*use("get_task_status", task).find("project_deleted"), Value(true));
  EXPECT_TRUE(use("read_task_logs", task).find("note"));
  Value again = task;
  again.set("expected_run_id", *before.find("run_id"));
  EXPECT_EQ(refusal("start_task", *json::compact_text(task)), "PROJECT_DELETED");
  EXPECT_EQ(refusal("resume_task", *json::compact_text(again)), "PROJECT_DELETED");
  const Value more = Object{{"input_path", add_video().native()},
                            {"quality", "fast"},
                            {"source_project_id", source.paths.id.text()}};
  EXPECT_EQ(refusal("inspect_generation_input", *json::compact_text(more)), "PROJECT_DELETED");

  std::filesystem::rename(folder / "data/Trash/files/garden", source.paths.root);
  EXPECT_EQ(*use("get_task_status", task).find("project_deleted"), Value(false)) << "restored";
  EXPECT_NE(refusal("inspect_generation_input", *json::compact_text(more)), "PROJECT_DELETED");
}

TEST_F(TaskTools, ListPageByPage) {
  std::vector<Uuid> ids;
  const Path video = add_video();
  for (int i = 0; i < 5; ++i) ids.push_back(add_task(video));
  const Value first = use("list_tasks", value(R"({"limit":3})"));
  EXPECT_EQ(first.find("tasks")->array()->size(), 3u);
  EXPECT_EQ(*first.find("has_more"), Value(true));
  const Value rest = use("list_tasks", Object{{"cursor", *first.find("next_cursor")}});
  EXPECT_EQ(rest.find("tasks")->array()->size(), 2u);
  EXPECT_TRUE(rest.find("next_cursor")->is_null());
  const Value last = *rest.find("tasks")->array()->back().find("task_id");
  EXPECT_EQ(use("list_tasks", Object{{"cursor", last}}).find("tasks")->array()->size(), 0u);
}

TEST_F(TaskTools, StayShortInTheConversation) {
  const std::string project = (folder / "projects/Garden behind the house (2)").native();
  tasks::TaskRecord task = *tasks.find(add_task(add_video()));
  task.status = TaskStatus::kRunning;
  task.stage = PipelineStage::kTrainingSplats;
  task.run_id = task.project_id = task.task_id;
  task.project_path = project;
  task.progress = task.estimated_progress = 71.5;
  task.eta_seconds = 321.5;
  task.current = 1234;
  task.total = 30'000;
  task.unit = "steps";
  task.resolved_hardware = process::ResolvedHardwarePlan{.device_name = "GeForce RTX 4070"};
  task.runs.resize(9);
  task.recent_events = {{.run_id = task.run_id,
                         .stage = PipelineStage::kTrainingSplats,
                         .progress = 71.5,
                         .stage_progress = 4}};
  Array names;
  for (int i = 0; i < 500; ++i) names.emplace_back(fmt::format("frame_{:010}.jpg", i));
  task.actual_configuration = Object{{"dataset_identity", std::move(names)}};
  const auto length = [](const Value& reply) { return json::compact_text(reply)->size(); };
  const Value running = *describe_task(context, task);
  EXPECT_EQ(misfit(running, schema_of("get_task_status", "outputSchema")), "");
  EXPECT_EQ(running.find("progress")->number(), 4) << "of the stage";
  EXPECT_EQ(running.find("eta_seconds")->number(), 321.5);
  EXPECT_LT(length(running), 1500u);

  task.status = TaskStatus::kFailed;
  task.error = {.code = "brush_out_of_memory",
                .message = "GPU memory was exhausted during training.\npath=" + project,
                .failed_stage = PipelineStage::kTrainingSplats,
                .engine = PipelineEngine::kBrush,
                .exit_code = 1,
                .classification = "brush_out_of_memory",
                .classification_is_heuristic = true};
  const Value failed = *describe_task(context, task);
  EXPECT_THAT(*failed.at("/error/message")->string(), testing::HasSubstr(project));
  EXPECT_LT(length(failed), 1500u);
  EXPECT_LT(length(*list_task(context, task)), 800u);
  EXPECT_EQ(*failed.find("trains_on"), Value("GeForce RTX 4070"));
  task.resolved_hardware->device_vendor = "processor";
  EXPECT_EQ(*describe_task(context, task)->find("trains_on"), Value("processor"));

  task.result = Object{{"warning", "已损坏的图片没有使用：2.jpg"}};
  EXPECT_EQ(*describe_task(context, task)->find("result"),
            value(R"({"warning":"Damaged pictures were left out: 2.jpg"})"));
}

TEST_F(TaskTools, ListAllCapturesAndTheModelThatTheyAreAddedTo) {
  tasks::TaskRecord task = *tasks.find(add_task(add_video()));
  EXPECT_FALSE(list_task(context, task)->find("other_input_paths"));
  const Value inputs = value(R"({"mode":"materials","items":[
      {"id":"a","source":{"kind":"video","path":"/a/walk.mp4"}},
      {"id":"b","source":{"kind":"imageFolder","path":"/a/photos"}},
      {"id":"c","source":{"kind":"images","paths":["/a/more/1.jpg","/a/more/2.jpg"]}}]})");
  task.base_project_id = task.task_id;
  task.request_parameters = Object{{"inputs", inputs}};
  const Value asked = *list_task(context, task);
  EXPECT_EQ(*asked.find("other_input_paths"), value(R"(["/a/photos","/a/more"])"));
  EXPECT_EQ(*asked.find("source_project_id"), Value(task.task_id.text()));
  // Of a project that was found, only that tells.
  task.request_parameters.reset();
  task.actual_configuration = Object{{"inputs", Object{{"request", inputs}}}};
  EXPECT_EQ(*list_task(context, task)->find("other_input_paths"), *asked.find("other_input_paths"));
}

TEST_F(TaskTools, AskTheUserWhichCardTrains) {
  const Uuid id = add_task(add_video());
  script(engines.brush, R"(echo 'adapters [AdapterInfo { name: "A", device_type: DiscreteGpu },
      AdapterInfo { name: "B", device_type: DiscreteGpu }]'; exit 101)");
  const Value question = use("start_task", with_task(id));
  EXPECT_EQ(*question.at("/error/code"), Value("CONFIRMATION_REQUIRED"));
  const Value* cards = question.at("/error/details/question/options/devices");
  ASSERT_TRUE(cards);
  ASSERT_EQ(cards->array()->size(), 2u);

  Value chosen = with_task(id);
  Value selection = *cards->array()->at(1).find("gpu_selection");
  selection.set("deviceKind", "integratedGpu");
  chosen.set("gpu_selection", selection);
  EXPECT_EQ(refusal("start_task", *json::compact_text(chosen)), "GPU_SELECTION_UNAVAILABLE");
  // As the question has it.
  chosen.set("gpu_selection", *cards->array()->at(1).find("gpu_selection"));
  EXPECT_EQ(*use("start_task", chosen).at("/accepted"), Value(true));
  tasks.wait_until_idle();
}

}  // namespace
}  // namespace torvane::mcp
