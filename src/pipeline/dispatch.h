// One run of a project that exists, from the project's documents to the end that they record.
#pragma once

#include "engines/engine_paths.h"
#include "pipeline/run/pipeline_result.h"
#include "process/run_context.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

struct RunRequest {
  project::ProjectPaths paths;
  engines::EnginePaths engines;
  std::optional<Uuid> run_id;  // of the task that runs
  // The project never said with which settings it was begun: the task has those of today.
  bool configuration_inferred = false;
  // Whoever reads how the run has ended can let it go on.
  bool can_be_continued = true;
};

// On the calling thread, which works under the run's configuration. A first run, a continued one
// and one after a crash all come here: what differs is what is found in the project. Once its own
// work has begun, project.json and state.json tell how it ended, whatever happens. A run that fails
// before leaves them as an earlier one has.
Result<PipelineResult> dispatch_generation_run(const RunRequest& request,
                                               process::RunContext& context);

}  // namespace torvane::pipeline
