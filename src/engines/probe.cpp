#include "engines/probe.h"

namespace torvane::engines {

Result<process::EngineProcessOutput> run_probe(const Probe& probe, const CancelToken& cancel) {
  process::RunContext run{.cancel = cancel};
  return process::run_engine_process({.executable = probe.executable,
                                      .arguments = probe.arguments,
                                      .environment = probe.environment,
                                      .working_directory = probe.executable.parent_path(),
                                      .time_limit = probe.time_limit,
                                      .output_tail_limit = 1 << 20},
                                     run);
}

}  // namespace torvane::engines
