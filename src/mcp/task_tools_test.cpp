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

  const auto remember_another_card = [](project::AppSettings& saved) {
    saved.hardware.default_gpu = process::GpuSelection{.local_device_id = "away"};
    return true;
  };
  EXPECT_TRUE(project::update_app_settings(remember_another_card));
  const Value started = use("start_task", with_task(id));
  EXPECT_EQ(*started.find("accepted"), Value(true)) << *json::compact_text(started);
  EXPECT_TRUE(project::load_app_settings()->hardware.default_gpu) << "it may come back";
  tasks.wait_until_idle();
  const Value task = use("get_task_status", with_task(id));
  EXPECT_EQ(*task.find("status"), Value("completed"));
  EXPECT_EQ(task.at("/result/splat_count")->number(), 7);
  EXPECT_EQ(use("read_task_logs", with_task(id)).find("run_id")->string()->size(), 36u);
  for (const char* hidden : {"recent_events", "client_request_id", "request_parameters"})
    EXPECT_FALSE(task.find(hidden)) << hidden;
  const Value& told = *schema_of("get_task_status", "outputSchema").find("anyOf");
  for (const auto& [name, _] : *told.array()->front().find("properties")->object())
    EXPECT_TRUE(task.find(name)) << name;

  Value earlier = with_task(id);
  earlier.set("run_id", *task.find("task_id"));
  EXPECT_THAT(*use("cancel_task", earlier).at("/error/message")->string(),
              testing::StartsWith("That is not the task's latest run, so nothing was cancelled"));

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

TEST_F(FailingRun, TellsHowEachRunHasEnded) {
  const Value task = Object{{"task_id", add_task(add_video()).text()}};
  EXPECT_EQ(*use("start_task", task).find("accepted"), Value(true));
  tasks.wait_until_idle();
  const Value failed = use("get_task_status", task);
  ASSERT_TRUE(failed.at("/error/message")) << *json::compact_text(failed);
  const Value& told = *schema_of("get_task_status", "outputSchema").find("anyOf");
  const Value& known = *told.at("/0/properties/error/properties");
  for (const auto& [name, _] : *failed.find("error")->object())
    EXPECT_TRUE(known.find(name)) << name;
  for (const char* null : {"exit_code", "classification", "failure_id"})
    EXPECT_TRUE(failed.find("error")->find(null)) << null;

  const Value again = use("start_task", task);
  EXPECT_EQ(*again.find("accepted"), Value(false));
  Value next = task;
  next.set("expected_run_id", *again.find("run_id"));
  EXPECT_EQ(*use("resume_task", next).find("accepted"), Value(true));
  tasks.wait_until_idle();
  const Value runs = *use("get_task_status", task).find("runs");
  ASSERT_EQ(runs.array()->size(), 2u);
  EXPECT_EQ(*runs.at("/0/error"), *failed.find("error"));
  EXPECT_TRUE(runs.at("/0/continued_from_status")->is_null());
  EXPECT_EQ(*runs.at("/1/continued_from_status"), Value("failed"));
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
    EXPECT_EQ(refusal(tool, *json::compact_text(request)), "STALE_RUN_ID") << tool;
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
              testing::StartsWith("Generation execution is locked: "));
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
  Value again = task;
  again.set("expected_run_id", *before.find("run_id"));
  EXPECT_EQ(*use("start_task", task).find("accepted"), Value(false));
  EXPECT_EQ(refusal("resume_task", *json::compact_text(again)), "TASK_NOT_RESUMABLE");
  const Value more = Object{{"input_path", add_video().native()},
                            {"quality", "fast"},
                            {"source_project_id", source.paths.id.text()}};
  EXPECT_EQ(refusal("inspect_generation_input", *json::compact_text(more)), "TASK_ERROR");

  std::filesystem::rename(folder / "data/Trash/files/garden", source.paths.root);
  EXPECT_EQ(*use("get_task_status", task).find("project_deleted"), Value(false)) << "restored";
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

TEST_F(TaskTools, ShortenWhatARunHasUsed) {
  Value source = value(R"({"id":"a","bridgeFrameCount":2,"names":["1","2","3"],"video":{"fps":5},
      "frames":{"samplingFps":2.0,"selectedFrames":[1]},"originals":[]})");
  Array cameras;
  for (int i = 0; i < 100; ++i) cameras.emplace_back(i);
  source.set("cameraIds", cameras);
  tasks::TaskRecord task = *tasks.find(add_task(add_video()));
  const auto view = [&](const Array& sources) {
    task.actual_configuration =
        Object{{"inputs", Object{{"sources", sources}, {"recoverySources", 1}}}};
    return *describe_task(context, task)->find("actual_configuration");
  };
  const Value one = view({source});
  const Value shown = one.at("/inputs/sources")->array()->at(0);
  EXPECT_EQ(shown.find("camera_ids")->array()->size(), 64u);
  EXPECT_EQ(shown.find("camera_count")->number(), 100);
  EXPECT_EQ(shown.find("bridge_count")->number(), 2);
  EXPECT_EQ(shown.find("prepared_count")->number(), 3);
  EXPECT_EQ(shown.at("/frame_plan/sampling_fps")->number(), 2);
  EXPECT_EQ(one.at("/frame_plan/sampling_fps")->number(), 2);
  EXPECT_FALSE(one.at("/inputs/recovery_sources"));
  EXPECT_TRUE(view({source, source}).find("frame_plan")->is_null());

  task.runs = {{}};
  for (int i = 0; i < 9; ++i)
    task.runs[0].brush_executions.push_back({.exit_code = i, .backend = "vulkan"});
  const Value run = describe_task(context, task)->find("runs")->array()->at(0);
  EXPECT_EQ(*run.find("brush_executions_truncated"), Value(true));
  EXPECT_EQ(run.find("brush_executions")->array()->size(), 8u);
  EXPECT_EQ(run.find("brush_executions")->array()->at(0).find("exit_code")->number(), 1);
}

TEST_F(TaskTools, TellFailuresWithoutWhatIsPrivate) {
  tasks::TaskRecord task = *tasks.find(add_task(add_video()));
  task.project_path = folder / "projects/garden";
  task.error = {.code = "pipeline_failed",
                .message = fmt::format("at /home/ann/x, not at {}", task.project_path->native())};
  task.runs = {{.error = task.error}};
  const Value told = *describe_task(context, task);
  EXPECT_EQ(*told.at("/error/message"),
            Value(fmt::format("at [REDACTED] not at {}", task.project_path->native())));
  EXPECT_EQ(*told.at("/runs/0/error"), *told.find("error"));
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
  const auto choose = [&](const char* kind) {
    chosen.set("gpu_selection", Object{{"localDeviceId", *cards->array()->at(1).find("device_id")},
                                       {"deviceKind", kind},
                                       {"selectionConfidence", "ordered"}});
    return use("start_task", chosen);
  };
  EXPECT_EQ(*choose("integratedGpu").at("/error/code"), Value("GPU_SELECTION_UNAVAILABLE"));
  EXPECT_EQ(*choose("discreteGpu").at("/accepted"), Value(true));
  tasks.wait_until_idle();
}

}  // namespace
}  // namespace torvane::mcp
