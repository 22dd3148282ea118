// What callers and listeners may rely on while others take long.
#include <semaphore>

#include "pipeline/inputs/input_paths.h"
#include "tasks/test_tasks.h"

namespace torvane::tasks {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

TEST_F(Tasks, ListenersEndWhenTheyAreToldTo) {
  TaskService tasks(setup(road));
  std::binary_semaphore called(0), leave(0);
  std::atomic<int> calls = 0, others = 0;
  auto slow = tasks.follow([&](const TaskUpdate&) {
    ++calls;
    called.release();
    leave.acquire();
  });
  const auto other = tasks.follow([&](const TaskUpdate&) { ++others; });
  ASSERT_TRUE(tasks.create(request())) << "nobody waits for a listener";
  called.acquire();
  std::atomic<bool> ended = false;
  std::jthread ending([&] {
    slow.reset();
    ended = true;
  });
  std::this_thread::sleep_for(20ms);
  EXPECT_FALSE(ended) << "it is still being called";
  leave.release();
  ending.join();
  ASSERT_TRUE(tasks.create(request()));
  while (others < 2) std::this_thread::sleep_for(1ms);
  EXPECT_EQ(calls, 1);

  std::binary_semaphore left(0);
  TaskNews::Following once = tasks.follow([&](const TaskUpdate&) {
    once.reset();
    left.release();
  });
  ASSERT_TRUE(tasks.create(request()));
  left.acquire();
}

TEST_F(Tasks, EverythingElseGoesOnWhileCapturesAreLookedAt) {
  std::binary_semaphore looking(0);
  std::atomic<bool> wait = false;
  TaskServiceSetup with_look = setup(road);
  with_look.check_inputs = [&](const auto&, const auto&, RunContext& run) -> Result<> {
    run.report({.message = "looking", .current = 1, .total = 2});
    if (!wait) return {};
    looking.release();
    run.cancel.wait_for(1h);
    return run.cancel.check();
  };
  TaskService tasks(with_look);
  const TaskRecord running = *tasks.create(request());
  std::filesystem::create_directory(folder / "photos");
  TaskRequest photos = request();
  photos.input_path = folder / "photos";
  photos.parameters =
      json::Object{{"inputs", *json::to_value(pipeline::single_input(photos.input_path))}};
  const auto known = tasks.create(photos);
  ASSERT_TRUE(known) << known.error().text();

  wait = true;
  const std::function<std::string(const Caller&)> calls[] = {
      [&](const Caller& caller) { return code(tasks.create(photos, caller)); },
      [&](const Caller& caller) { return code(tasks.start(known->task_id, caller)); }};
  for (const auto& call : calls) {
    uint64_t total = 0;
    const Caller caller{.progress = [&](const auto& step) { total = step.total; }};
    std::string refusal;
    std::jthread slow([&] { refusal = call(caller); });
    looking.acquire();
    EXPECT_EQ(tasks.list()->size(), 2u);
    EXPECT_EQ(tasks.find(known->task_id)->status, TaskStatus::kCreated);
    caller.cancel.cancel();
    slow.join();
    EXPECT_NE(refusal, "");
    EXPECT_EQ(total, 2u);
  }
  EXPECT_TRUE(lock_is_free());
  EXPECT_EQ(tasks.list()->size(), 2u);
  EXPECT_TRUE(tasks.start(running.task_id)->started);
}

TEST_F(Tasks, AreCancelledEvenIfTheDiskIsFull) {
  std::binary_semaphore working(0);
  TaskService tasks(setup([&](const RunOrder&, RunContext& run) -> Result<PipelineResult> {
    working.release();
    run.cancel.wait_for(1h);
    return fail(Error::cancelled());
  }));
  const Uuid id = tasks.create(request())->task_id;
  const Uuid run = *tasks.start(id)->run_id;
  working.acquire();
  std::filesystem::rename(folder / "records", folder / "elsewhere");
  ASSERT_TRUE(platform::write_new_file(folder / "records", "in the way"));
  EXPECT_EQ(tasks.cancel(id, run)->status, TaskStatus::kCancelling);
  EXPECT_EQ(ended(tasks, id).status, TaskStatus::kCancelled);
}

TEST_F(Tasks, OnlyCapturesThatAnAgentMayReadAreUsed) {
  std::optional<std::vector<Path>> roots;
  TaskService tasks(setup([&](const RunOrder& order, RunContext& run) {
    roots = run.authorized_roots;
    return road(order, run);
  }));
  std::filesystem::create_directory(folder / "open");
  const Caller agent{.authorized_roots = std::vector{folder / "open"}};
  EXPECT_NE(code(tasks.create(request(), agent)), "");
  const Uuid id = tasks.create(request())->task_id;
  EXPECT_NE(code(tasks.start(id, agent)), "");
  EXPECT_EQ(tasks.find(id)->status, TaskStatus::kCreated);
  const Caller trusted{.authorized_roots = std::vector{folder}};
  ASSERT_TRUE(tasks.start(id, trusted));
  ended(tasks, id);
  EXPECT_EQ(roots, trusted.authorized_roots) << "for the run, too";
}

TEST_F(Tasks, OneThatCantBeReadDoesNoHarmToOthers) {
  Uuid id, damaged;
  {
    TaskService tasks(setup(road));
    id = tasks.create(request())->task_id;
    damaged = tasks.create(request())->task_id;
    TaskService second(setup(road));
    const auto refused = second.list();
    EXPECT_EQ(code(refused), "TASK_BUSY") << "the folder belongs to one service";
    EXPECT_THAT(refused.error().message, HasSubstr("Task records are already in use: "));
  }
  const Path file = folder / "records/tasks.json";
  json::Value document = *json::read<json::Value>(*platform::read_file(file));
  document.find("tasks")->find(damaged.text())->set("status", "sleeping");
  ASSERT_TRUE(platform::remove_file(file));
  ASSERT_TRUE(platform::write_new_file(file, *json::pretty_text(document)));
  ASSERT_TRUE(
      platform::write_new_file(folder / "records/.tasks.json.1.tmp", "of a killed program"));

  TaskService tasks(setup(road));
  EXPECT_EQ(tasks.list()->size(), 1u);
  ASSERT_TRUE(tasks.start(id));
  ended(tasks, id);
  document = *json::read<json::Value>(*platform::read_file(file));
  const json::Value* kept = document.find("tasks")->find(damaged.text());
  ASSERT_TRUE(kept);
  EXPECT_EQ(*kept->find("status")->string(), "sleeping");
  EXPECT_THAT(*platform::list_folder(folder / "records"),
              testing::ElementsAre("owner.lock", "tasks.json"));
}

}  // namespace
}  // namespace torvane::tasks
