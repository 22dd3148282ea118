// Whole generations in one call, which answers when the run has ended: with the model's facts or
// the reason why there is none.
#pragma once

#include "commands/services.h"
#include "engines/pipeline_error.h"
#include "pipeline/run/pipeline_result.h"

namespace torvane::commands {

using PipelineAnswer = std::expected<pipeline::PipelineResult, engines::SafePipelineError>;

struct StartPipeline {
  Path path;
  Quality quality = Quality::kFast;
  Path projects_root;
  std::optional<bool> planner_enabled;
  std::optional<std::string> workspace_task_id;
  static const json::Type& json();
};
PipelineAnswer start_pipeline(Services& services, const StartPipeline& request);

struct ResumePipeline {
  std::string project_id;
  static const json::Type& json();
};
PipelineAnswer resume_pipeline(Services& services, const ResumePipeline& request);

// Stops whatever runs. Nothing does: that is no failure.
Result<> cancel_pipeline(Services& services);

// Waits until the task has stopped.
PipelineAnswer pipeline_result_from_task(Services& services, const Uuid& task_id);

}  // namespace torvane::commands
