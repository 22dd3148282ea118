// Short questions to an engine: does it start, what can it do.
#pragma once

#include <chrono>

#include "process/engine_process.h"

namespace torvane::engines {

struct Probe {
  Path executable;
  std::vector<std::string> arguments;
  std::vector<std::pair<std::string, std::string>> environment = {};
  std::chrono::milliseconds time_limit = std::chrono::seconds(30);
};
// Runs it in the folder that holds the program. Only the last MiB of each stream is kept.
Result<process::EngineProcessOutput> run_probe(const Probe& probe, const CancelToken& cancel);
// For what only another file of the program would answer in another way: it is asked once, and
// again after a failure.
Result<process::EngineProcessOutput> probe_once(const Probe& probe, const CancelToken& cancel);

}  // namespace torvane::engines
