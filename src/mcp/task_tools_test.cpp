#include "mcp/task_tools.h"

#include "mcp/task_view.h"
#include "mcp/test_agent.h"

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
  EXPECT_TRUE(task.at("/gpu_selection/localDeviceId"));
  EXPECT_EQ(use("read_task_logs", with_task(id)).find("run_id")->string()->size(), 36u);
  for (const char* hidden : {"recent_events", "client_request_id", "request_parameters"})
    EXPECT_FALSE(task.find(hidden)) << hidden;

  // What was trained with one card is not said to have been trained with another.
  const std::string revision = *json::compact_text(*task.find("revision"));
  Value again = with_task(id);
  again.set("expected_run_id", *task.find("task_id"));
  EXPECT_NE(refusal("resume_task", *json::compact_text(again)), "");
  EXPECT_EQ(*use("start_task", with_task(id)).find("accepted"), Value(false));
  EXPECT_EQ(*json::compact_text(*use("get_task_status", with_task(id)).find("revision")), revision);
}

TEST_F(TaskTools, ReadOnlyWhatTheUserHasOpened) {
  const Path video = folder / "private.mp4";
  EXPECT_TRUE(platform::write_new_file(video, "x"));
  const Uuid id = add_task(video);
  EXPECT_EQ(refusal("start_task", *json::compact_text(with_task(id))), "PATH_NOT_AUTHORIZED");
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
    return *describe_task(task)->find("actual_configuration");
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
  const Value run = describe_task(task)->find("runs")->array()->at(0);
  EXPECT_EQ(*run.find("brush_executions_truncated"), Value(true));
  EXPECT_EQ(run.find("brush_executions")->array()->size(), 8u);
  EXPECT_EQ(run.find("brush_executions")->array()->at(0).find("exit_code")->number(), 1);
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
