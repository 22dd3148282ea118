#include "pipeline/run/progress.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/threads.h"

namespace torvane::pipeline {
namespace {

using activity::EventKind;
using activity::PipelineEvent;
using process::StepProgress;
using testing::ElementsAre;
using testing::IsEmpty;
using namespace std::chrono_literals;

class Progress : public testing::Test {
 protected:
  Progress() { progress.follow(run); }

  std::vector<std::string> told() {
    std::vector<std::string> messages;
    for (const PipelineEvent& event : std::exchange(events, {})) messages.push_back(event.message);
    return messages;
  }

  std::vector<PipelineEvent> events;
  RunProgress::Instant time{1h};
  RunProgress progress{[this](PipelineEvent event) { events.push_back(std::move(event)); },
                       [this] { return time; }};
  process::RunContext run;
};

TEST_F(Progress, OnlyRises) {
  struct Case {
    StepProgress step;
    float progress;
    std::optional<float> stage_progress;
  };
  const Case cases[] = {
      {{.stage = PipelineStage::kMatching, .fraction = 0.5F}, 38.5F, 50.0F},
      {{.stage = PipelineStage::kExtractingFrames, .message = "more frames"}, 38.5F, {}},
      {{.stage = PipelineStage::kMatching, .fraction = NAN}, 38.5F, {}},
      {{.stage = PipelineStage::kReconstructing, .fraction = 2.0F}, 58, 100.0F},
      {{.stage = PipelineStage::kTrainingSplats,
        .substage = "trainingPreparation",
        .fraction = 0.5F},
       63,
       3.0F / 38 * 100},
      {{.substage = "panoramaFaces", .fraction = 1.0F}, 66, 6.0F / 38 * 100},
      {{.substage = "training", .fraction = 0.25F}, 74, 25.0F},
      {{.stage = PipelineStage::kExporting, .fraction = 1.0F}, 99.9F, 100.0F},
      {{.stage = PipelineStage::kCompleted}, 100, {}},
      {{.stage = PipelineStage::kFailed}, 100, {}},
  };
  for (const Case& c : cases) {
    run.report(c.step);
    EXPECT_FLOAT_EQ(events.back().progress, c.progress);
    ASSERT_EQ(events.back().stage_progress.has_value(), c.stage_progress.has_value());
    if (c.stage_progress) {
      EXPECT_NEAR(*events.back().stage_progress, *c.stage_progress, 1e-3);
    }
    EXPECT_EQ(events.back().indeterminate, !c.stage_progress);
    EXPECT_EQ(events.back().sequence, events.size());
  }
}

TEST_F(Progress, OperationsAreStageSubstageAndSource) {
  const auto operation = [&] { return *events.back().operation; };
  using activity::PipelineOperation;
  run.report({.stage = PipelineStage::kExtractingFrames, .message = "frames"});
  EXPECT_EQ(operation(), (PipelineOperation{.id = 1}));
  run.report({.source = "garden"});
  EXPECT_EQ(events.size(), 1u);
  run.report({.current = 1, .total = 9, .unit = "frames"});
  EXPECT_EQ(operation(), (PipelineOperation{.source_id = "garden", .id = 2}));
  EXPECT_EQ(events.back().kind, EventKind::kStage);
  EXPECT_EQ(events.back().message, "frames");
  run.report({.stage = PipelineStage::kExtractingFrames, .message = "masks"});
  EXPECT_EQ(operation().id, 2u);
  run.report({.source = "", .message = "all sources"});
  EXPECT_EQ(operation(), (PipelineOperation{.id = 3}));
}

TEST_F(Progress, FloodsAreToldAtTheirPace) {
  run.report({.stage = PipelineStage::kExtractingFrames, .message = "copying"});
  told();
  const auto count = [&](uint64_t current) {
    run.report({.message = fmt::format("{} of 3", current), .current = current, .total = 3});
  };
  for (uint64_t i : {1, 2, 3, 3, 5}) count(i);
  EXPECT_THAT(told(), ElementsAre("1 of 3", "3 of 3"));
  time += 1s;
  for (uint64_t i : {1, 2}) count(i);
  EXPECT_THAT(told(), ElementsAre("1 of 3"));
  time += 1s;
  progress.tick();
  progress.tick();
  EXPECT_THAT(told(), ElementsAre("2 of 3"));

  for (int i = 0; i < 100; ++i) run.report({.message = fmt::format("line {}", i)});
  EXPECT_EQ(events.size(), 20u);
  run.report({.stage = PipelineStage::kMatching, .message = "next stage"});
  EXPECT_EQ(events[20].message, "line 99");
  EXPECT_EQ(events[20].stage, PipelineStage::kExtractingFrames);
  EXPECT_EQ(events[21].message, "next stage");
}

TEST_F(Progress, FilesAreCountedInWords) {
  run.report({.stage = PipelineStage::kExtractingFrames,
              .message = "正在准备原项目文件",
              .current = 3,
              .total = 12,
              .unit = "files"});
  time += 15s;
  progress.tick();
  EXPECT_THAT(told(), ElementsAre("正在准备原项目文件：3/12",
                                  "正在准备原项目文件。此步骤可能耗时较长，请耐心等待"));
}

TEST_F(Progress, SilenceHasSignsOfLife) {
  const auto after = [&](std::chrono::seconds silence) {
    time += silence;
    progress.tick();
    return told();
  };
  EXPECT_THAT(after(60s), IsEmpty()) << "nothing has begun";
  run.report({.stage = PipelineStage::kMatching, .message = "正在匹配"});
  told();
  EXPECT_THAT(after(14s), IsEmpty());
  EXPECT_THAT(after(1s), ElementsAre("正在匹配。此步骤可能耗时较长，请耐心等待"));
  EXPECT_THAT(after(29s), IsEmpty());
  EXPECT_THAT(after(1s), testing::SizeIs(1));
  run.report({.current = 1, .total = 9});
  told();
  EXPECT_THAT(after(14s), IsEmpty());
  EXPECT_THAT(after(1s), testing::SizeIs(1));
}

TEST_F(Progress, EnginesAreSeenWhileTheirStepGoesOn) {
  run.report({.stage = PipelineStage::kTrainingSplats, .message = "training"});
  const auto observer = run.show_engine(PipelineEngine::kBrush);
  observer(process::Started{42});
  ASSERT_EQ(events.size(), 2u);
  EXPECT_EQ(events[1].kind, EventKind::kRuntime);
  EXPECT_EQ(events[1].engine, PipelineEngine::kBrush);
  EXPECT_EQ(events[1].runtime->process_id, 42u);
  // It begins to tell of one of several captures.
  run.report({.source = "garden"});
  run.report({.current = 1, .total = 9, .unit = "images"});
  observer(process::Heartbeat{1000});
  ASSERT_EQ(events.size(), 4u);
  EXPECT_EQ(events[3].kind, EventKind::kRuntime);
  EXPECT_EQ(events[3].operation->source_id, "garden");
  run.report({.stage = PipelineStage::kExporting, .message = "publishing"});
  observer(process::Heartbeat{2000});
  EXPECT_EQ(events.size(), 5u);
}

TEST_F(Progress, ThreadsReportTogether) {
  run.report({.stage = PipelineStage::kExtractingFrames, .message = "images"});
  ASSERT_TRUE(parallel_for(
      1000, {},
      [&](size_t i) -> Result<> {
        run.report({.current = i + 1, .total = 1001});
        return {};
      },
      8));
  time += 1s;
  progress.tick();
  EXPECT_EQ(events.size(), 3u);
  EXPECT_EQ(events.back().sequence, 3u);
}

}  // namespace
}  // namespace torvane::pipeline
