// One new capture for a finished model, as older pages ask for it. start_gui_inputs() takes
// several.
#pragma once

#include "commands/tasks/pipeline.h"
#include "commands/tasks/run_tasks.h"
#include "tasks/requests/generation_requests.h"

namespace torvane::commands {

struct StartReshoot {
  tasks::CatalogGenerationRequest request;
  static const json::Type& json();
};

ServiceResult<TaskStartReply> start_gui_reshoot(Services& services, const StartReshoot& start);
// Answers when the run has ended.
PipelineAnswer start_incremental_reshoot_pipeline(Services& services, const StartReshoot& start);

}  // namespace torvane::commands
