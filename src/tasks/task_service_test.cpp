#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <future>
#include <random>

#include "activity/journal.h"
#include "base/text.h"
#include "json/json.h"
#include "pipeline/publication/publish_output.h"
#include "pipeline/state/run_documents.h"
#include "project/project_documents.h"
#include "reconstruction/splats/test_model.h"
#include "tasks/test_tasks.h"

namespace torvane::tasks {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::Field;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

TEST_F(Tasks, RunAndAreRemembered) {
  std::vector<TaskUpdate> updates;
  TaskNews::Following following;
  TaskRecord done;
  {
    TaskService tasks(setup(road));
    following = tasks.follow([&](const TaskUpdate& update) {
      EXPECT_TRUE(tasks.find(update.task.task_id)) << "a listener may call the service";
      updates.push_back(update);
    });
    const TaskRecord task = *tasks.create(request());
    EXPECT_EQ(task.status, TaskStatus::kCreated);
    EXPECT_TRUE(
        json::equivalent(*task.request_parameters,
                         value(R"({"generationPolicy": {"version": 7, "autoRetryEnabled": true,
                                      "frameSamplingRatio": null, "frameSamplingFps": null},
                  "cameraGroupingPolicyVersion": 2, "ordinaryImagePreparationVersion": 1})")))
        << *json::compact_text(*task.request_parameters);
    const auto launched = tasks.start(task.task_id);
    ASSERT_TRUE(launched) << launched.error().text();
    EXPECT_TRUE(launched->started);
    done = ended(tasks, task.task_id);
    EXPECT_FALSE(tasks.start(task.task_id)->started);
    EXPECT_EQ(code(tasks.continue_run(task.task_id, *done.run_id)), "TASK_NOT_RESUMABLE");
    EXPECT_EQ(tasks.find(task.task_id)->revision, done.revision);
  }
  EXPECT_TRUE(lock_is_free());
  EXPECT_EQ(done.status, TaskStatus::kCompleted);
  EXPECT_EQ(done.progress, 100);
  EXPECT_EQ(json::from_value<PipelineResult>(*done.result)->splat_count, 7u);
  EXPECT_EQ(done.recent_events.size(), std::size(kStages));
  EXPECT_EQ(done.generation_policy, std::nullopt) << "the project has none";
  EXPECT_EQ(updates.back().task.status, TaskStatus::kCompleted);
  EXPECT_TRUE(std::ranges::is_sorted(
      updates, {}, [](const TaskUpdate& update) { return update.task.revision; }));

  const activity::RegisteredLog journal = done.runs.at(0).logs.begin()->second;
  EXPECT_TRUE(journal.activity_complete);
  const std::string text = *platform::read_file(journal.path);
  EXPECT_EQ(lines(text).size(), std::size(kStages) + 2);

  TaskService later(setup(road));
  EXPECT_EQ(*json::sorted_text(*later.find(done.task_id)), *json::sorted_text(done));
  EXPECT_EQ(later.list()->size(), 1u);
  EXPECT_FALSE(*later.find_active());
}

// The console shows them when it has ended. Later there may be thousands of tasks.
TEST_F(Tasks, GiveWayToWhatTheUserDoes) {
  const int usual = getpriority(PRIO_PROCESS, 0);
  int theirs = 0;
  TaskService tasks(setup([&](const RunOrder& order, RunContext& run) {
    std::jthread([&] { theirs = getpriority(PRIO_PROCESS, 0); }).join();
    return road(order, run);
  }));
  ended(tasks, tasks.create_and_start(request())->task_id);
  EXPECT_EQ(theirs, std::min(usual + 10, 19));
  EXPECT_EQ(getpriority(PRIO_PROCESS, 0), usual);
}

TEST_F(Tasks, KeepOnlyTheLastEventsOnceAnotherBeginsOrTheProgram) {
  const auto talk = [](const RunOrder& order, RunContext& run) {
    return long_road(order, run, 40, [] {});
  };
  const auto told = [](TaskService& tasks, const Uuid& id) {
    const auto events = tasks.find(id)->recent_events;
    return std::pair(events.size(), events.back().stage);
  };
  Uuid first, second;
  {
    TaskService tasks(setup(talk));
    for (Uuid* id : {&first, &second}) {
      *id = tasks.create(request())->task_id;
      ASSERT_TRUE(tasks.start(*id));
      tasks.wait_until_idle();
      EXPECT_EQ(told(tasks, *id), std::pair(size_t{200}, PipelineStage::kExporting));
    }
    EXPECT_EQ(told(tasks, first), std::pair(size_t{10}, PipelineStage::kExporting));
  }
  TaskService later(setup(talk));
  EXPECT_EQ(told(later, second), std::pair(size_t{10}, PipelineStage::kExporting));
}

// What is reported of a training that failed.
TEST_F(Tasks, KnowWithWhatTheyAreTrainedWhileTheyAre) {
  const auto settings = presets::brush_profile_preset(BrushTrainingProfile::kHighLow, {}, {});
  TaskRecord seen;
  TaskService* service = nullptr;
  TaskService tasks(setup([&](const RunOrder& order, RunContext& run) -> Result<PipelineResult> {
    (void)road(order, run);
    const TaskRecord bound = *service->find(order.task.task_id);
    const auto paths = project::build_project_paths(*bound.project_id, *bound.project_path);
    pipeline::PipelineStateFile state = *pipeline::load_pipeline_state(paths);
    state.brush_training.resolved = settings;
    EXPECT_TRUE(save_pipeline_state(paths, state));
    run.report({.stage = PipelineStage::kTrainingSplats});
    const auto trainer = run.show_engine(PipelineEngine::kBrush);
    trainer(process::Started{7});
    trainer(
        process::OutputLine{"GPU initialization completed: backend=Vulkan device=Card A "
                            "type=DiscreteGpu driver_info=581.15",
                            platform::Stream::kOutput});
    trainer(process::ProcessResources{.process_id = 7,
                                      .gpus = {{.name = "Card A", .memory_total_mib = 8192}}});
    do {
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
      seen = *service->find(order.task.task_id);
    } while (!seen.runs[0].brush_executions[0].configuration);
    return fail("the card is gone");
  }));
  service = &tasks;
  const Uuid id = tasks.create(request())->task_id;
  ASSERT_TRUE(tasks.start(id));
  const TaskRecord done = ended(tasks, id);
  EXPECT_TRUE(seen.actual_configuration);
  const auto& training = done.runs[0].brush_executions.at(0);
  EXPECT_TRUE(training.ended_at) << "with the run, where the trainer's own end wasn't seen";
  EXPECT_EQ(training.device, (process::BrushDeviceSnapshot{"Card A", 8192, "581.15"}));
  EXPECT_EQ(training.configuration, settings);
}

TEST_F(Tasks, AreCancelledAndContinuedAtEveryStage) {
  std::optional<PipelineStage> last;  // where the user cancels
  TaskService tasks(setup([&](const RunOrder& order, RunContext& run) {
    const auto report = run.progress;
    run.progress = [&](const process::StepProgress& step) {
      report(step);
      if (step.stage != last) return;
      const auto cancelled = tasks.cancel(order.task.task_id, *order.task.run_id);
      EXPECT_EQ(cancelled->status, TaskStatus::kCancelling);
    };
    return road(order, run);
  }));
  const Uuid id = tasks.create(request())->task_id;
  ASSERT_TRUE(tasks.start(id));
  TaskRecord task = ended(tasks, id);
  EXPECT_EQ(task.status, TaskStatus::kCompleted);

  const Uuid other = tasks.create(request())->task_id;
  last = kStages[0];
  ASSERT_TRUE(tasks.start(other));
  for (size_t i = 0; i < std::size(kStages); ++i) {
    task = ended(tasks, other);
    if (last == PipelineStage::kExporting) break;
    EXPECT_EQ(task.status, TaskStatus::kCancelled) << name_of(*last);
    EXPECT_EQ(task.error->code, "cancelled");
    EXPECT_EQ(task.runs.size(), i + 1);
    last = kStages[i + 1];
    ASSERT_TRUE(tasks.continue_run(other, *task.run_id));
  }
  EXPECT_EQ(task.status, TaskStatus::kCompleted) << "all was done when the cancel came";
  EXPECT_EQ(task.runs.back().kind, "continue");
  EXPECT_EQ(task.runs.back().continued_from_status, TaskStatus::kCancelled);
  EXPECT_FALSE(task.error);
  EXPECT_EQ(platform::list_folder(folder / "projects")->size(), 2u) << "one for each task";
}

TEST_F(Tasks, WrongMomentsAreRefused) {
  std::binary_semaphore leave(0), working(0);
  TaskService tasks(setup([&](const RunOrder& order, RunContext& run) {
    working.release();
    leave.acquire();
    return road(order, run);
  }));
  const Uuid first = tasks.create(request())->task_id, second = tasks.create(request())->task_id;
  const Uuid run = *tasks.start(first)->run_id;
  working.acquire();
  const auto refused = tasks.start(second);
  EXPECT_EQ(code(refused), "TASK_BUSY");
  EXPECT_EQ(refused.error().task_id, first);
  EXPECT_FALSE(tasks.start(first)->started);
  EXPECT_EQ(code(tasks.cancel(first, second)), "STALE_RUN_ID");
  EXPECT_EQ(code(tasks.cancel(second, run)), "STALE_RUN_ID");
  EXPECT_EQ(code(tasks.cancel(run, run)), "TASK_NOT_FOUND");
  EXPECT_EQ(code(tasks.continue_run(first, second)), "STALE_RUN_ID");
  EXPECT_EQ(code(tasks.continue_run(first, run)), "TASK_NOT_RESUMABLE");
  EXPECT_EQ(code(tasks.select_gpu(first, {})), "TASK_BUSY");
  EXPECT_EQ((*tasks.find_active())->task_id, first);
  leave.release();

  const TaskRecord done = ended(tasks, first);
  EXPECT_EQ(done.status, TaskStatus::kCompleted);
  EXPECT_EQ(tasks.cancel(first, run)->revision, done.revision) << "it is over";
  ASSERT_TRUE(tasks.select_gpu(second, {.local_device_id = "gpu-1"}));
  EXPECT_EQ(tasks.find(second)->gpu_selection->local_device_id, "gpu-1");
  leave.release();
  EXPECT_TRUE(tasks.start(second)->started);
}

// Between the moment when others see the run and the one when it can be told, it is saved.
TEST_F(Tasks, CanBeCancelledAsSoonAsTheyAreSeenToRun) {
  TaskService tasks(setup([](const RunOrder&, RunContext& run) -> Result<PipelineResult> {
    if (run.cancel.wait_for(std::chrono::seconds(10))) return fail(Error::cancelled());
    return PipelineResult{};
  }));
  for (int i = 0; i < 20; ++i) {
    const Uuid id = tasks.create(request())->task_id;
    const std::jthread canceller([&] {
      std::optional<Uuid> run;
      while (!run) run = tasks.find(id)->run_id;
      EXPECT_TRUE(tasks.cancel(id, *run));
    });
    ASSERT_TRUE(tasks.start(id));
    EXPECT_EQ(ended(tasks, id).status, TaskStatus::kCancelled);
  }
}

TEST_F(Tasks, WithoutAProjectCanBeForgotten) {
  TaskService tasks(setup(
      [](const RunOrder&, RunContext&) -> Result<PipelineResult> { return fail("No engine"); }));
  std::promise<TaskRecord> last;
  const auto following = tasks.follow([&](const TaskUpdate& update) {
    if (update.task.project_deleted) last.set_value(update.task);
  });
  const Uuid id = tasks.create_and_start(request())->task_id;
  EXPECT_EQ(ended(tasks, id).status, TaskStatus::kFailed);
  EXPECT_TRUE(tasks.delete_task(id));
  EXPECT_EQ(last.get_future().get().task_id, id);
  EXPECT_EQ(code(tasks.find(id)), "TASK_NOT_FOUND");
  EXPECT_TRUE(tasks.delete_task(id)) << "once is enough";
}

TEST_F(Tasks, FailuresAreKept) {
  const auto run_with = [&](RunWork work) {
    TaskService tasks(setup(std::move(work)));
    const Uuid id = tasks.create(request())->task_id;
    EXPECT_TRUE(tasks.start(id));
    return ended(tasks, id);
  };
  const TaskRecord failed =
      run_with([](const RunOrder&, RunContext& run) -> Result<PipelineResult> {
        run.report({.stage = PipelineStage::kMatching, .message = "matching"});
        return fail("no matches");
      });
  EXPECT_EQ(failed.status, TaskStatus::kFailed);
  EXPECT_EQ(failed.error->code, "pipeline_failed");
  EXPECT_EQ(failed.error->message, "no matches");
  EXPECT_EQ(failed.error->failed_stage, PipelineStage::kMatching);
  EXPECT_EQ(failed.error, failed.runs[0].error);
  EXPECT_EQ(run_with([](const RunOrder&, RunContext&) -> Result<PipelineResult> {
              return fail(Error::coded("GPU_SELECTION_UNAVAILABLE"));
            }).error->code,
            "GPU_SELECTION_UNAVAILABLE");
  EXPECT_EQ(run_with([](const RunOrder&, RunContext&) -> Result<PipelineResult> {
              throw std::bad_alloc();
            }).error->message,
            "执行监督器异常结束");
}

TEST_F(Tasks, FindAnotherFolderWhenTheirsWasTaken) {
  bool ready = false;
  TaskService tasks(setup([&](const RunOrder& order, RunContext& run) {
    return ready ? road(order, run) : Result<PipelineResult>(fail("no engines"));
  }));
  const Uuid id = tasks.create(request())->task_id;
  ASSERT_TRUE(tasks.start(id));
  const TaskRecord failed = ended(tasks, id);
  const Path taken = failed.creation_intent->project_path;
  ASSERT_TRUE(platform::create_folders(taken));
  ASSERT_TRUE(platform::write_new_file(taken / "letter.txt", "the user's"));
  ready = true;
  ASSERT_TRUE(tasks.continue_run(id, *failed.run_id));
  const TaskRecord done = ended(tasks, id);
  EXPECT_EQ(done.status, TaskStatus::kCompleted) << done.error->message;
  EXPECT_NE(done.project_path, taken);
}

TEST_F(Tasks, KeepTheirFoldersNameWhileTheyRun) {
  TaskService tasks(setup([](const RunOrder& order, RunContext& run) {
    return long_road(order, run, 1, [&, renamed = false]() mutable {
      if (std::exchange(renamed, true)) return;
      const Path& project = order.task.creation_intent->project_path;
      ASSERT_TRUE(platform::move_new(project, project.parent_path() / "My garden"));
      for (int i = 0; i < 6000 && !platform::path_exists(project); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    });
  }));
  const Uuid id = tasks.create(request())->task_id;
  ASSERT_TRUE(tasks.start(id));
  const TaskRecord task = ended(tasks, id);
  EXPECT_EQ(task.status, TaskStatus::kCompleted);
  EXPECT_THAT(task.recent_events,
              Contains(Field(&activity::PipelineEvent::message, HasSubstr("改名"))));
}

TEST_F(Tasks, TheSameRequestMakesOneTask) {
  TaskRequest first = request(value(R"({"speed": 2})"));
  first.client_request_id = "a";
  Uuid id;
  {
    TaskService tasks(setup(road));
    id = tasks.create(first)->task_id;
    ASSERT_TRUE(tasks.start(id));
    ended(tasks, id);
    ASSERT_TRUE(tasks.select_gpu(id, {.local_device_id = "gpu-1"}));
    first.parameters = value(R"({"speed": 2.0, "cameraGroupingPolicyVersion": 1})");
    EXPECT_EQ(tasks.create(first)->task_id, id);
  }
  TaskService tasks(setup(road));
  EXPECT_EQ(tasks.create(first)->task_id, id) << "also in the next program";
  first.parameters = value(R"({"speed": 3})");
  EXPECT_EQ(code(tasks.create(first)), "IDEMPOTENCY_CONFLICT");
  first.client_request_id.reset();
  EXPECT_NE(tasks.create(first)->task_id, id);
  first.task_id = id;
  EXPECT_EQ(tasks.create(first)->task_id, id);
}

TEST_F(Tasks, WhatCannotBecomeATaskIsRefused) {
  TaskService tasks(setup(road));
  std::filesystem::create_directory(folder / "photos");
  ASSERT_TRUE(platform::write_new_file(folder / "clip.mkv", ""));
  struct Case {
    std::function<void(TaskRequest&)> change;
    const char* code;
  };
  const Case cases[] = {
      {[](auto& r) { r.client_request_id = ""; }, "INVALID_ARGUMENT"},
      {[](auto& r) { r.client_request_id = std::string(257, 'a'); }, "INVALID_ARGUMENT"},
      {[](auto& r) { r.client_request_id = std::string(256, 'a'); }, ""},
      {[](auto& r) { r.parameters = value("[]"); }, "INVALID_ARGUMENT"},
      {[](auto& r) {
         r.parameters = value(R"({"generationPolicy": {"version": 8,
                                              "autoRetryEnabled": true}})");
       },
       "INVALID_ARGUMENT"},
      {[](auto& r) { r.parameters = value(R"({"inputs": {"mode": "materials", "items": []}})"); },
       "UNSUPPORTED_INPUT"},
      {[](auto& r) { r.parameters = value(R"({"inputs": 1})"); }, "INVALID_DATA"},
      {[&](auto& r) { r.input_path = folder / "missing.mp4"; }, "INVALID_PATH"},
      {[&](auto& r) { r.input_path = folder / "clip.mkv"; }, "INVALID_INPUT"},
      {[&](auto& r) { r.input_path = folder / "photos"; }, ""},
      {[](auto& r) { r.projects_root = "projects"; }, "INVALID_PATH"},
      {[](auto& r) { r.projects_root = "/\xff"; }, "TASK_ERROR"},
      {[](auto& r) { r.parameters = value(R"({"reshootOptions": {}, "source_project_id": 1})"); },
       "INVALID_DATA"},
  };
  size_t made = 0;
  for (const Case& c : cases) {
    TaskRequest wrong = request();
    c.change(wrong);
    const auto task = tasks.create(wrong);
    EXPECT_EQ(code(task), c.code) << (task ? "" : task.error().message);
    made += task.has_value();
  }
  EXPECT_EQ(tasks.list()->size(), made);
}

TEST_F(Tasks, NothingHappensThatCannotBeSaved) {
  TaskService tasks(setup(road));
  const TaskRecord task = *tasks.create(request());
  std::filesystem::remove_all(folder / "records");
  ASSERT_TRUE(platform::write_new_file(folder / "records", "in the way"));
  EXPECT_EQ(code(tasks.create(request())), "IO_ERROR");
  EXPECT_EQ(code(tasks.start(task.task_id)), "IO_ERROR");
  EXPECT_TRUE(lock_is_free());
  EXPECT_EQ(tasks.list()->size(), 1u);
  EXPECT_EQ(tasks.find(task.task_id)->status, TaskStatus::kCreated);
}

// As it is after its program was killed.
TaskRecord killed(TaskRecord task, const Path& records) {
  task.status = TaskStatus::kRunning;
  if (task.runs.empty()) task.runs = {{.run_id = *(task.run_id = task.task_id)}};
  task.runs.back().ended_at.reset();
  TaskStore store(records);
  EXPECT_TRUE(store.put(task));
  EXPECT_TRUE(store.save());
  return task;
}

TEST_F(Tasks, KilledOnesAreInterruptedAndTheirProjectsToo) {
  TaskRecord task;
  {
    TaskService tasks(setup([](const RunOrder& order, RunContext& run) -> Result<PipelineResult> {
      TRY(road(order, run));
      return fail("killed");
    }));
    const Uuid id = tasks.create(request())->task_id;
    ASSERT_TRUE(tasks.start(id));
    task = ended(tasks, id);
  }
  const auto status = [&] {
    return project::read_verified_metadata(*task.project_path, *task.project_id)->status;
  };
  EXPECT_EQ(status(), ProjectSummaryStatus::kFailed) << "although the road didn't say so";
  killed(task, folder / "records");
  ASSERT_TRUE(project::update_project_metadata(*task.project_path, *task.project_id,
                                               [](project::ProjectMetadata& project) -> Result<> {
                                                 project.status = ProjectSummaryStatus::kRunning;
                                                 return {};
                                               }));

  auto other_program = take_generation_lock();
  std::vector<TaskStatus> told;
  TaskNews::Following following;
  {
    TaskService tasks(setup(road));
    following = tasks.follow([&](const TaskUpdate& news) {
      if (news.task.task_id == task.task_id) told.push_back(news.task.status);
    });
    EXPECT_EQ(tasks.find(task.task_id)->status, TaskStatus::kInterrupted);
    EXPECT_EQ(status(), ProjectSummaryStatus::kRunning) << "that program may work in it";
    const TaskRecord next = *tasks.create(request());
    EXPECT_EQ(code(tasks.start(next.task_id)), "TASK_BUSY");
    other_program = fail("ended");
    EXPECT_TRUE(tasks.list());
    EXPECT_EQ(status(), ProjectSummaryStatus::kInterrupted);
    EXPECT_TRUE(tasks.start(next.task_id)->started);
  }
  EXPECT_THAT(told, AllOf(Not(IsEmpty()), Each(TaskStatus::kInterrupted)));

  // A lock file that can't be opened doesn't mean that somebody generates.
  killed(task, folder / "records");
  std::filesystem::remove_all(folder / "application");
  ASSERT_TRUE(platform::write_new_file(folder / "application", "in the way"));
  TaskService tasks(setup(road));
  EXPECT_EQ(tasks.find(task.task_id)->status, TaskStatus::kInterrupted);
  EXPECT_EQ(code(tasks.continue_run(task.task_id, *task.run_id)), "IO_ERROR");
}

// A run that goes on first looks at what there is, and only then says so in the project.
TEST_F(Tasks, KilledWhileTheyLookAtEarlierWorkTellNoEarlierFailure) {
  TaskRecord task;
  {
    TaskService tasks(setup([](const RunOrder& order, RunContext& run) -> Result<PipelineResult> {
      TRY(road(order, run));
      return fail("the disk is full");
    }));
    task = *tasks.create(request());
    ASSERT_TRUE(tasks.start(task.task_id));
    task = ended(tasks, task.task_id);
  }
  const auto project = [&] {
    return *project::read_verified_metadata(*task.project_path, *task.project_id);
  };
  ASSERT_TRUE(project::update_project_metadata(*task.project_path, *task.project_id,
                                               [](project::ProjectMetadata& project) -> Result<> {
                                                 project.completed_at = now();
                                                 return {};
                                               }));
  EXPECT_THAT(project().failure_message.value_or(""), StartsWith("the disk is full"));

  task.runs.push_back({.run_id = platform::random_uuid(), .started_at = now()});
  task.run_id = task.runs.back().run_id;
  task.error.reset();
  killed(task, folder / "records");
  EXPECT_EQ(TaskService(setup(road)).find(task.task_id)->status, TaskStatus::kInterrupted);
  EXPECT_EQ(project().status, ProjectSummaryStatus::kInterrupted);
  EXPECT_EQ(project().failure_message, std::nullopt);
}

TEST_F(Tasks, LearnOfModelsThatWerePublishedWithoutThem) {
  TaskRecord task;
  {
    TaskService tasks(setup([](const RunOrder& order, RunContext& run) -> Result<PipelineResult> {
      TRY(road(order, run));
      return fail("killed");
    }));
    task = *tasks.create(request());
    ASSERT_TRUE(tasks.start(task.task_id));
    task = ended(tasks, task.task_id);
  }
  const Path project = *task.project_path, candidate = project / "work/model.ply";
  ASSERT_TRUE(platform::write_new_file(candidate, reconstruction::TestModel().add({}).text()));
  auto transaction = *pipeline::prepare_publication(
      project, {.file = candidate, .identity = {.attempt_id = "a"}}, {});
  ASSERT_TRUE(pipeline::publish_final_output(project, transaction, {}));

  const TaskRecord done = *TaskService(setup(road)).find(task.task_id);
  EXPECT_EQ(done.status, TaskStatus::kCompleted);
  EXPECT_FALSE(done.error || done.runs.back().error);
  EXPECT_EQ(json::from_value<PipelineResult>(*done.result)->final_ply, project / "final.ply");
  EXPECT_EQ((*pipeline::load_publication_transaction(project))->phase,
            PublicationPhase::kReconciled);
  const auto paths = project::build_project_paths(*task.project_id, project);
  EXPECT_EQ(project::read_verified_metadata(project, paths.id)->status,
            ProjectSummaryStatus::kCompleted);
  EXPECT_TRUE(pipeline::load_pipeline_state(paths)->brush_complete);
  EXPECT_EQ(TaskService(setup(road)).find(task.task_id)->revision, done.revision);

  // Somebody writes into it.
  const std::string model = *platform::read_file(project / "final.ply");
  const auto write = [&](const std::string& bytes) {
    ASSERT_TRUE(platform::remove_file(project / "final.ply"));
    ASSERT_TRUE(platform::write_new_file(project / "final.ply", bytes));
  };
  write(model.substr(0, model.size() - 4) + "oops");
  {
    TaskService tasks(setup(road));
    while (tasks.find(task.task_id)->status == TaskStatus::kCompleted)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(tasks.find(task.task_id)->error->code, "ARTIFACT_UNAVAILABLE");
  }
  write(model);
  EXPECT_EQ(TaskService(setup(road)).find(task.task_id)->status, TaskStatus::kCompleted);

  // Another editor has saved it.
  ASSERT_TRUE(platform::write_new_file(project / "other.ply",
                                       reconstruction::TestModel().add({}).add({}).text()));
  ASSERT_TRUE(platform::rename_replacing(project / "other.ply", project / "final.ply"));
  {
    TaskService tasks(setup(road));
    EXPECT_THAT(tasks.find(task.task_id)->error->facts->names, ElementsAre("foreign_model"));
  }
  ASSERT_TRUE(platform::remove_file(project / "final.ply"));
  const TaskRecord lost = *TaskService(setup(road)).find(task.task_id);
  EXPECT_EQ(lost.status, TaskStatus::kInterrupted);
  EXPECT_EQ(lost.error->code, "ARTIFACT_UNAVAILABLE");
  EXPECT_FALSE(lost.result);
  EXPECT_EQ(TaskService(setup(road)).find(task.task_id)->revision, lost.revision);
}

TEST_F(Tasks, GenerationsOfAllProgramsExcludeEachOther) {
  TaskService tasks(setup(road));
  const Uuid id = tasks.create(request())->task_id;
  const auto lock = take_generation_lock();
  const auto refused = tasks.start(id);
  EXPECT_EQ(code(refused), "TASK_BUSY");
  EXPECT_THAT(refused.error().message, HasSubstr("Generation execution is locked: "));
  EXPECT_EQ(tasks.find(id)->status, TaskStatus::kCreated);
  EXPECT_EQ(code(tasks.create_and_start(request())), "TASK_BUSY");
  EXPECT_EQ(tasks.list()->size(), 1u) << "nothing is left of a start that was refused";
}

// Two programs that go step by step together.
class Companion {
 public:
  Companion() { EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends_), 0); }
  ~Companion() {
    for (const int end : ends_) close(end);
  }
  void step(int end) const {
    char signal = 0;
    if (write(ends_[end], &signal, 1) != 1 || read(ends_[end], &signal, 1) != 1) _exit(1);
  }

 private:
  int ends_[2];
};

TEST_F(Tasks, SurviveTheirProgram) {
  const Uuid id = TaskService(setup(road)).create(request())->task_id;
  constexpr int kKills = 8;
  std::minstd_rand random(std::random_device{}());
  for (int i = 0; i < kKills; ++i) {
    const Companion companion;
    const pid_t program = fork();
    if (program == 0) {
      TaskService tasks(setup([&](const RunOrder& order, RunContext& run) {
        return long_road(order, run, 5, [&] { companion.step(1); });
      }));
      const TaskRecord task = *tasks.find(id);
      if (!(task.run_id ? tasks.continue_run(id, *task.run_id) : tasks.start(id))) _exit(1);
      pause();
    }
    for (auto left = 1 + random() % 30; left > 0; --left) companion.step(0);
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 5000));
    kill(program, SIGKILL);
    waitpid(program, nullptr, 0);

    EXPECT_TRUE(lock_is_free());
    TaskService tasks(setup(road));
    const auto task = tasks.find(id);
    ASSERT_TRUE(task) << task.error().text();
    ASSERT_EQ(task->status, TaskStatus::kInterrupted);
    const Path logs = *task->project_path / "logs";
    const activity::RunLogs& registered = task->runs.back().logs;
    const std::string journal = fmt::format("activity-{}.log", task->run_id->text());
    EXPECT_EQ(registered.size(), platform::path_exists(logs / journal) ? 1u : 0u);
    for (const auto& [source, log] : registered) {
      EXPECT_TRUE(log.end) << "what the next run writes is not of this one";
      EXPECT_FALSE(log.activity_complete);
    }
    const std::vector<std::string> names = *platform::list_folder(logs);
    for (const std::string& name : names) {
      if (!name.starts_with("activity-")) continue;
      const std::string text = *platform::read_file(logs / name);
      const std::string whole = text.substr(0, text.rfind('\n') + 1);
      for (std::string_view line : lines(whole)) EXPECT_TRUE(json::read<json::Value>(line)) << line;
    }
  }
  TaskService tasks(setup(road));
  ASSERT_TRUE(tasks.continue_run(id, *tasks.find(id)->run_id));
  const TaskRecord task = ended(tasks, id);
  EXPECT_EQ(task.status, TaskStatus::kCompleted);
  EXPECT_EQ(task.runs.size(), kKills + 1u);
}

}  // namespace
}  // namespace torvane::tasks
