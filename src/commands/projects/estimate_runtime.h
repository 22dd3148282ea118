#pragma once

#include "commands/one_project.h"
#include "commands/services.h"
#include "pipeline/estimates/time_estimate.h"

namespace torvane::commands {

// From where the project's generation stands, whether it runs or not.
Result<pipeline::RuntimeEstimate> estimate_project_runtime(Services& services,
                                                           const OneProject& request);

}  // namespace torvane::commands
