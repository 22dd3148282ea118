// What the tools of agents work with. Calls come from many threads at once.
#pragma once

#include "engines/engine_paths.h"
#include "tasks/task_service.h"

namespace torvane::mcp {

class ModelExports;

struct AgentContext {
  tasks::TaskService& tasks;
  ModelExports& exports;
  engines::EnginePaths engines;
  std::vector<Path> input_roots;  // all that agents may read
  CancelToken cancel;             // nobody waits for the answers any more

  tasks::Caller caller() const { return {.cancel = cancel, .authorized_roots = input_roots}; }
};

}  // namespace torvane::mcp
