#pragma once

#include "commands/services.h"
#include "pipeline/estimates/time_estimate.h"

namespace torvane::commands {

struct EstimateProjectRuntime {
  std::string project_id;
  std::optional<process::GpuSelection> gpu_selection;  // else the usual one
  static const json::Type& json();
};
// From where the project's generation stands, whether it runs or not.
Result<pipeline::RuntimeEstimate> estimate_project_runtime(Services& services,
                                                           const EstimateProjectRuntime& request);

}  // namespace torvane::commands
