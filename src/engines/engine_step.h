// What all engines that work for minutes or hours are given.
#pragma once

#include "engines/engine_paths.h"
#include "process/process_event.h"

namespace torvane::engines {

// A step of the pipeline that an engine works on, with one run or several.
struct EngineStep {
  EnginePaths engines;
  Path log;                                // all that the engine says is appended
  process::ProcessObserver observer = {};  // hears it too
};

// Enough for the end of the output that a failure quotes; the log has all of it.
constexpr size_t kKeptOutput = 1 << 16;

}  // namespace torvane::engines
