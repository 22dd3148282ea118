#include "engines/probe.h"

#include <map>

#include "base/guarded.h"
#include "platform/files.h"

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

Result<process::EngineProcessOutput> probe_once(const Probe& probe, const CancelToken& cancel) {
  struct Answer {
    platform::FileStatus program;
    process::EngineProcessOutput output;
  };
  static Guarded<std::map<std::pair<Path, std::vector<std::string>>, Answer>> answers;

  const std::pair question(probe.executable, probe.arguments);
  const auto program = platform::file_status(probe.executable);
  if (program) {
    const auto known = answers.hold();
    const auto answer = known->find(question);
    if (answer != known->end() && program->is_untouched_since(answer->second.program))
      return answer->second.output;
  }
  auto output = TRY(run_probe(probe, cancel));
  if (program && output.success())
    answers.hold()->insert_or_assign(question, Answer{*program, output});
  return output;
}

}  // namespace torvane::engines
