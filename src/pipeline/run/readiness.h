// Can this machine generate, and on which graphics card? Asked before a run makes or changes
// anything.
#pragma once

#include "engines/engine_paths.h"
#include "process/run_context.h"

namespace torvane::pipeline {

// The maker, in the plan of a run that has no graphics card to train on.
inline constexpr std::string_view kProcessorVendor = "processor";

struct RunHardware {
  process::ColmapAccelerationStatus acceleration;
  process::ResolvedHardwarePlan plan;
};

// What becomes of a run whose card was taken out, or is in another computer.
enum class LostCard {
  kRefuse,   // with "GPU_SELECTION_UNAVAILABLE", or "GPU_SELECTION_CHANGED" when it is another kind
  kReplace,  // by the card that trains unless the user says otherwise
};

// Nobody is asked here: without a selection the remembered card trains, else the best one. Fails
// when an engine is missing or can't start. What was found is reported.
Result<RunHardware> resolve_gpu_selection(const engines::EnginePaths& engines,
                                          const std::optional<process::GpuSelection>& selection,
                                          LostCard lost, const process::RunContext& run);

}  // namespace torvane::pipeline
