#include "tasks/records/task_events.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "json/json.h"

namespace torvane::tasks {
namespace {

using activity::EventKind;
using activity::PipelineEvent;
using testing::ElementsAre;

class AppliedEvents : public testing::Test {
 protected:
  bool apply(PipelineEvent event) {
    event.sequence = ++sequence;
    return apply_event(task, event);
  }

  uint64_t sequence = 0;
  TaskRecord task{.task_id = {{1}}, .run_id = Uuid{{2}}, .status = TaskStatus::kStarting};
};

TEST_F(AppliedEvents, ChangeTheRecord) {
  task.elapsed_offset_ms = 5000;
  EXPECT_TRUE(apply({.operation = activity::PipelineOperation{.id = 1},
                     .timestamp = Time(std::chrono::seconds(7)),
                     .stage = PipelineStage::kMatching,
                     .progress = 40,
                     .current = 3,
                     .total = 9,
                     .unit = "images",
                     .elapsed_ms = 60'000}));
  EXPECT_EQ(task.status, TaskStatus::kRunning);
  EXPECT_EQ(task.revision, 2u);
  EXPECT_EQ(task.sequence, 1u);
  EXPECT_EQ(task.elapsed_ms, 65'000u);
  EXPECT_EQ(task.updated_at, Time(std::chrono::seconds(7)));
  const PipelineEvent& kept = task.recent_events.at(0);
  EXPECT_EQ(std::tuple(kept.task_id, kept.run_id, kept.revision),
            std::tuple(task.task_id, task.run_id, 2u));

  EXPECT_FALSE(apply({.operation = activity::PipelineOperation{.id = 1},
                      .stage = PipelineStage::kMatching,
                      .progress = 30}));
  EXPECT_EQ(task.progress, 40) << "it never falls";
  EXPECT_EQ(task.current, 3u);

  EXPECT_FALSE(apply({.operation = activity::PipelineOperation{.id = 2},
                      .stage = PipelineStage::kMatching,
                      .progress = NAN}));
  EXPECT_EQ(task.progress, 40);
  EXPECT_FALSE(task.current || task.total || task.unit);
}

TEST_F(AppliedEvents, DontBringARunBack) {
  task.status = TaskStatus::kCancelling;
  EXPECT_TRUE(apply({.stage = PipelineStage::kMatching}));
  EXPECT_EQ(task.status, TaskStatus::kCancelling);
}

TEST_F(AppliedEvents, AreKeptForAWhile) {
  const activity::RuntimeSnapshot training = {.phase = "training"};
  for (int i = 0; i < 250; ++i) apply({});
  apply({.kind = EventKind::kRuntime,
         .runtime = std::make_shared<activity::RuntimeSnapshot>(training)});
  ASSERT_EQ(task.recent_events.size(), 200u);
  EXPECT_EQ(task.recent_events.back().sequence, 250u);
  EXPECT_EQ(task.runtime->phase, "training");
}

class Batches : public testing::Test {
 protected:
  static PipelineEvent event(EventKind kind, uint64_t sequence, std::string message = "") {
    return {.sequence = sequence, .kind = kind, .message = std::move(message)};
  }
  // "2 3 5, 1 dropped"
  std::string take(const std::optional<Uuid>& run = {}) {
    const auto contents = batch.take(run);
    std::string text;
    for (const PipelineEvent& event : contents.events) text += fmt::format("{} ", event.sequence);
    return fmt::format("{}({} dropped)", text, contents.dropped);
  }

  TaskEventBatch batch;
};

TEST_F(Batches, KeepLinesAndTheLatestOfAllElse) {
  for (const auto& [kind, sequence] : {std::pair(EventKind::kLog, 3),
                                       {EventKind::kLog, 7},
                                       {EventKind::kProgress, 5},
                                       {EventKind::kProgress, 4},
                                       {EventKind::kStage, 2}})
    batch.add(event(kind, sequence));
  EXPECT_EQ(take(), "2 3 5 7 (0 dropped)");
  EXPECT_TRUE(batch.empty());
  batch.add(event(EventKind::kProgress, 5));
  batch.add(event(EventKind::kProgress, 0));
  EXPECT_EQ(take(), "0 (0 dropped)");
}

TEST_F(Batches, HaveRoomForSoManyLines) {
  for (int i = 1; i <= 201; ++i) batch.add(event(EventKind::kLog, i));
  EXPECT_EQ(batch.take({}).dropped, 1u);

  const size_t frame = json::compact_text(event(EventKind::kLog, 1))->size();
  batch.add(event(EventKind::kLog, 1));
  batch.add(event(EventKind::kLog, 2, std::string(65'537 - frame, 'x')));
  EXPECT_EQ(take(), "1 (1 dropped)");
  batch.add(event(EventKind::kLog, 1));
  batch.add(event(EventKind::kLog, 2, std::string(65'536 - frame, 'x')));
  EXPECT_EQ(take(), "2 (1 dropped)");
}

TEST_F(Batches, BelongToOneRun) {
  batch.add(event(EventKind::kLog, 1));
  PipelineEvent next = event(EventKind::kLog, 1);
  next.run_id = Uuid{{2}};
  batch.add(next);
  EXPECT_EQ(take(), "(0 dropped)");
  batch.add(next);
  EXPECT_EQ(take(Uuid{{2}}), "1 (0 dropped)");
}

}  // namespace
}  // namespace torvane::tasks
