// What a step needs of the run that it works for. One argument is passed down instead of six.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/cancel_token.h"
#include "base/enumerations.h"
#include "base/paths.h"
#include "process/hardware.h"
#include "process/process_event.h"

namespace torvane::process {

// What a step says while it works. Only what is set has changed.
struct StepProgress {
  std::optional<PipelineStage> stage;  // a stage begins, or the message belongs to it
  std::string substage;                // the part of that stage, where it has a name of its own
  std::optional<std::string> source;   // the input that is worked on from now on; empty for none
  std::optional<float> fraction;       // of the stage, 0 to 1
  std::string message;                 // for the user
  bool warning = false;                // the run goes on, but not as the user may expect
  // What is counted, where something is: "frames", "images", "steps". The total is 0 when unknown.
  uint64_t current = 0;
  uint64_t total = 0;
  std::string unit;
  std::optional<ColmapAccelerationStatus> acceleration;  // found out about this machine
};

struct RunContext {
  CancelToken cancel;
  // Where its inputs must lie: for runs that an agent has started. Absent: anywhere.
  std::optional<std::vector<Path>> authorized_roots = {};
  // Hears where each engine run's log begins and how the run ended; may be empty.
  ProcessObserver events;
  std::function<void(const StepProgress&)> progress;
  // Makes the observer for one run of an engine through which the user sees it live; may be empty.
  std::function<ProcessObserver(PipelineEngine)> live_view;
  std::atomic<int> active_processes = 0;

  void report(const StepProgress& step) const {
    if (progress) progress(step);
  }
  ProcessObserver show_engine(PipelineEngine engine) const {
    return live_view ? live_view(engine) : ProcessObserver{};
  }
};

}  // namespace torvane::process
