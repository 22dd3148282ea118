#include "engines/colmap/command.h"

#include "base/log.h"
#include "engines/engine_failure_signals.h"
#include "engines/probe.h"
#include "platform/files.h"

namespace torvane::engines {
namespace {

// The first of two groups whose option stands in the help text.
Result<std::string> option_group(const EnginePaths& engines, const std::string& subcommand,
                                 std::string_view current, std::string_view legacy,
                                 const CancelToken& cancel) {
  const auto output =
      TRY(run_probe({.executable = engines.colmap, .arguments = {subcommand, "-h"}}, cancel));
  if (!output.success()) {
    return fail(Error::of(Error::Kind::kUnsupportedEngineVersion,
                          fmt::format("COLMAP {} -h 退出码 {}", subcommand,
                                      output.termination.exit_code.value_or(-1))));
  }
  const std::string help = output.both_streams();
  for (std::string_view group : {current, legacy})
    if (help.contains(fmt::format("{}.use_gpu", group))) return std::string(group);
  return fail(Error::of(Error::Kind::kUnsupportedEngineVersion,
                        fmt::format("COLMAP {} 不支持已知的 SIFT GPU 参数", subcommand)));
}

}  // namespace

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
                                                       .observer = observer},
                                                      run));
  if (output.success()) return {};
  return fail(Error::engine_failed(describe_engine_failure(
      PipelineEngine::kColmap, arguments.empty() ? "" : arguments[0], output, signals)));
}

void append_colmap_explanation(const EngineStep& step, std::string_view text) {
  const auto written = [&]() -> Result<> {
    TRY(platform::create_folders(step.log.parent_path()));
    return TRY(platform::File::append(step.log)).write(fmt::format("[Torvane] {}\n", text));
  }();
  if (!written)
    log::warning("engines::colmap", "Could not append the COLMAP explanation: {}",
                 written.error().text());
}

Result<std::string> extraction_option_group(const EnginePaths& engines, const CancelToken& cancel) {
  return option_group(engines, "feature_extractor", "--FeatureExtraction", "--SiftExtraction",
                      cancel);
}

Result<std::string> matching_option_group(const EnginePaths& engines, const std::string& subcommand,
                                          const CancelToken& cancel) {
  return option_group(engines, subcommand, "--FeatureMatching", "--SiftMatching", cancel);
}

}  // namespace torvane::engines
