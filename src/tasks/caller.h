// Who waits while captures and models are looked at, which may take many seconds.
#pragma once

#include "base/service_error.h"
#include "pipeline/inputs/generation_inputs.h"
#include "process/run_context.h"

namespace torvane::tasks {

struct Caller {
  CancelToken cancel = {};
  std::function<void(const process::StepProgress&)> progress = {};  // may come from several threads
  // Where the captures must lie: for agents. It also holds for the run that is started.
  std::optional<std::vector<Path>> authorized_roots = {};

  process::RunContext context() const;
  // Refuses captures that this caller may not read.
  ServiceResult<> check(const pipeline::GenerationInputs& inputs) const;
};

}  // namespace torvane::tasks
