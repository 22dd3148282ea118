#include "engines/colmap/command.h"

#include "base/log.h"
#include "engines/engine_failure_signals.h"

namespace torvane::engines {
Result<> run_colmap_command(const EngineStep& step, const std::vector<std::string>& arguments,
                            const Path& folder, process::RunContext& run,
                            ColmapProgress* shared_progress) {
  EngineFailureSignals signals;
  ColmapProgress own_progress;
  ColmapProgress& progress = shared_progress ? *shared_progress : own_progress;
  const auto observer = [&](const process::ProcessEvent& event) {
    if (const auto* output = std::get_if<process::OutputLine>(&event)) {
      classify_engine_failure(signals, output->line);
      if (const auto news = progress.read(output->line)) run.report(*news);
    }
    if (step.observer) step.observer(event);
  };
  const auto output = TRY(process::run_engine_process({.executable = step.engines.colmap,
                                                       .arguments = arguments,
                                                       .working_directory = folder,
                                                       .log_path = step.log,
                                                       .output_tail_limit = kKeptOutput,
                                                       .observer = observer,
                                                       .measure_resources = bool(step.observer)},
                                                      run));
  if (output.success()) return {};
  return fail(Error::engine_failed(describe_engine_failure(
      PipelineEngine::kColmap, arguments.empty() ? "" : arguments[0], output, signals)));
}

void append_colmap_explanation(const EngineStep& step, std::string_view text) {
  const auto written = [&]() -> Result<> {
    return TRY(process::open_engine_log(step.log)).write(fmt::format("[Torvane] {}\n", text));
  }();
  if (!written)
    log::warning("engines::colmap", "Could not append the COLMAP explanation: {}",
                 written.error().text());
}

}  // namespace torvane::engines
