// For tests: a service whose generations take no engine.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "json/json.h"
#include "pipeline/state/project_creation.h"
#include "platform/file_lock.h"
#include "platform/temporary_folder.h"
#include "tasks/task_service.h"

namespace torvane::tasks {

using pipeline::PipelineResult;
using process::RunContext;

inline constexpr PipelineStage kStages[] = {
    PipelineStage::kProbingVideo,       PipelineStage::kExtractingFrames,
    PipelineStage::kExtractingFeatures, PipelineStage::kMatching,
    PipelineStage::kReconstructing,     PipelineStage::kTrainingSplats,
    PipelineStage::kExporting};

// Stands in for the road of a generation: makes the project and passes through the stages.
inline Result<PipelineResult> long_road(const RunOrder& order, RunContext& run, int rounds,
                                        const std::function<void()>& step) {
  if (!order.task.project_id) {
    const pipeline::NewProject wish{.name = "garden", .intent = order.task.creation_intent};
    TRY(order.project_bound(TRY(pipeline::create_project_folder(wish, {})).metadata));
  }
  step();
  for (int round = 0; round < rounds; ++round) {
    for (PipelineStage stage : kStages) {
      TRY(run.cancel.check());
      run.report({.stage = stage, .fraction = 0.5F, .message = std::string(name_of(stage))});
      step();
    }
  }
  return PipelineResult{.project_id = "garden", .splat_count = 7};
}

inline Result<PipelineResult> road(const RunOrder& order, RunContext& run) {
  return long_road(order, run, 1, [] {});
}

class Tasks : public testing::Test {
 protected:
  Tasks() { EXPECT_TRUE(platform::write_new_file(video, "not looked at")); }

  TaskServiceSetup setup(RunWork work) const {
    return {.folder = folder / "records",
            .generation_lock = folder / "application/generation.lock",
            .work = std::move(work),
            .check_inputs = [](const auto&, const auto&, auto&) -> Result<> { return {}; }};
  }
  TaskRequest request(RequestParameters parameters = {}) const {
    return {.source = "cli",
            .input_path = video,
            .projects_root = folder / "projects",
            .parameters = std::move(parameters)};
  }
  static json::Value value(std::string_view text) { return *json::read<json::Value>(text); }
  static std::string code(const auto& result) { return result ? "" : result.error().code; }

  // The task when its run has ended.
  static TaskRecord ended(TaskService& tasks, const Uuid& id) {
    tasks.wait_until_idle();
    return *tasks.find(id);
  }
  Result<platform::FileLock> take_generation_lock() const {
    TRY(platform::create_folders(folder / "application"));
    return platform::FileLock::take(folder / "application/generation.lock",
                                    platform::LockWait::kNo);
  }
  bool lock_is_free() const { return take_generation_lock().has_value(); }

  platform::TemporaryFolder temporary;
  const Path folder = *platform::real_path(temporary.path());
  const Path video = folder / "garden.mp4";
};

}  // namespace torvane::tasks
