// The live picture of an engine while it runs: process, phase, use of the machine, and what the
// trainer tells of its progress.
#pragma once

#include "activity/runtime_snapshot.h"
#include "base/enumerations.h"
#include "process/process_event.h"

namespace torvane::engines {

using RuntimeListener = std::function<void(const activity::RuntimeSnapshot&)>;

// The observer for one run of an engine. It hands on a new picture every second and whenever the
// phase changes, from the threads that observers are called on.
process::ProcessObserver observe_runtime(PipelineEngine engine, RuntimeListener listener);

}  // namespace torvane::engines
