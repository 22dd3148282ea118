#include "tasks/caller.h"

#include "pipeline/inputs/authorized_paths.h"

namespace torvane::tasks {

process::RunContext Caller::context() const {
  return {.cancel = cancel, .authorized_roots = authorized_roots, .progress = progress};
}

ServiceResult<> Caller::check(const pipeline::GenerationInputs& inputs) const {
  if (!authorized_roots) return {};
  return pipeline::authorize_request_paths(inputs, *authorized_roots);
}

}  // namespace torvane::tasks
