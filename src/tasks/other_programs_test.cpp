#include <semaphore>

#include "tasks/test_tasks.h"

namespace torvane::tasks {
namespace {

using namespace std::chrono_literals;

// The desktop program and the console, each with its own tasks.
class Programs : public Tasks {
 protected:
  TaskServiceSetup desktop() const {
    TaskServiceSetup shows = setup(road);
    shows.folder = folder / "application";
    shows.shows_other_programs = true;
    return shows;
  }
  static void wait_for(const std::function<bool()>& condition) {
    for (int i = 0; i < 3000 && !condition(); ++i) std::this_thread::sleep_for(10ms);
    EXPECT_TRUE(condition());
  }
};

TEST_F(Programs, SeeAndStopTheGenerationOfAnother) {
  TaskService window(desktop());
  std::mutex mutex;
  std::vector<TaskUpdate> updates;
  const auto following = window.follow([&](const TaskUpdate& update) {
    std::lock_guard lock(mutex);
    updates.push_back(update);
  });
  const auto told = [&](TaskStatus status) {
    std::lock_guard lock(mutex);
    return std::ranges::any_of(updates, [&](const auto& u) { return u.task.status == status; });
  };
  EXPECT_EQ(window.list()->size(), 0u);

  TaskService console(setup([](const RunOrder& order, RunContext& run) -> Result<PipelineResult> {
    TRY(road(order, run));
    run.cancel.wait_for(1h);
    return fail(Error::cancelled());
  }));
  const Uuid id = console.create(request())->task_id;
  const Uuid run = *console.start(id)->run_id;
  wait_for([&] { return told(TaskStatus::kRunning); });
  EXPECT_EQ((*window.find_active())->task_id, id);
  EXPECT_TRUE(console.list()) << "which shows only its own";
  const TaskRecord own = *window.create(request());
  EXPECT_EQ(window.start(own.task_id).error().code, "TASK_BUSY");

  EXPECT_EQ(window.cancel(id, own.task_id).error().code, "STALE_RUN_ID");
  EXPECT_EQ(window.cancel(id, run)->status, TaskStatus::kCancelling);
  EXPECT_EQ(ended(console, id).status, TaskStatus::kCancelled);
  wait_for([&] { return told(TaskStatus::kCancelled); });

  // It can go on in the window, with all that it has.
  const auto continued = window.continue_run(id, run);
  ASSERT_TRUE(continued) << continued.error().text();
  const TaskRecord done = ended(window, id);
  EXPECT_EQ(done.status, TaskStatus::kCompleted);
  EXPECT_EQ(done.runs.size(), 2u);
  EXPECT_EQ(window.list()->size(), 2u);
}

// It was killed, and the clock was set back since.
TEST_F(Programs, GoOnWithWhatADeadOneHasLeft) {
  TaskRecord left;
  {
    TaskService console(setup(road));
    left = ended(console, console.create_and_start(request())->task_id);
  }
  left.status = TaskStatus::kRunning;
  const RunningTaskFile file(folder / "application/generation.lock");
  file.show(left);
  std::filesystem::last_write_time(file.path(), std::filesystem::file_time_type::clock::now() + 1h);

  TaskService window(desktop());
  EXPECT_EQ(window.list()->at(0).status, TaskStatus::kInterrupted);
  const auto continued = window.continue_run(left.task_id, *left.run_id);
  ASSERT_TRUE(continued) << continued.error().text();
  EXPECT_EQ(ended(window, left.task_id).status, TaskStatus::kCompleted);
}

}  // namespace
}  // namespace torvane::tasks
