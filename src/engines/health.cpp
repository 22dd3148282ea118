#include "engines/health.h"

#include "base/text.h"
#include "base/threads.h"
#include "engines/colmap/health.h"
#include "engines/graphics_cards/trainer_adapters.h"
#include "engines/probe.h"
#include "platform/files.h"

namespace torvane::engines {
namespace {

// What the trainer is called with. --growth-start-iter isn't here: brush does without.
constexpr std::string_view kTrainerOptions[] = {"--total-train-iters",
                                                "--max-resolution",
                                                "--refine-every",
                                                "--max-splats",
                                                "--growth-grad-threshold",
                                                "--growth-select-fraction",
                                                "--growth-stop-iter",
                                                "--sh-degree",
                                                "--export-every",
                                                "--export-path",
                                                "--export-name"};

// A run finds out by itself; who asks how this machine is wants to know why a card isn't used.
void tell_refused_cards(EngineCheck& trainer, const CancelToken& cancel) {
  if (!trainer.can_start) return;
  const auto cards = list_trainer_adapters(trainer.path, cancel);
  if (cards && !cards->refused.empty()) trainer.detail += "\n" + join(cards->refused, "\n");
}

}  // namespace

JSON_RECORD(EngineCheck, required("kind", &EngineCheck::kind), required("path", &EngineCheck::path),
            required("exists", &EngineCheck::exists), required("canStart", &EngineCheck::can_start),
            nullable("version", &EngineCheck::version), nullable("cpuOnly", &EngineCheck::cpu_only),
            nullable("acceleration", &EngineCheck::acceleration),
            optional("colmapCliFamily", &EngineCheck::colmap_cli_family),
            required("detail", &EngineCheck::detail));

std::vector<EngineCheck> check_all_engines(const EnginePaths& engines, GpuDetectionMode mode,
                                           const CancelToken& cancel) {
  std::vector<EngineCheck> checks(4);
  const auto starts = [&](EngineKind kind, const Path& program) {
    return probe_engine_version(kind, program, {"-version"}, cancel);
  };
  run_together({[&] { checks[0] = starts(EngineKind::kFfmpeg, engines.ffmpeg); },
                [&] { checks[1] = starts(EngineKind::kFfprobe, engines.ffprobe); },
                [&] { checks[2] = check_colmap_health(engines, mode, cancel); },
                [&] {
                  checks[3] = check_trainer_health(engines.brush, cancel);
                  if (mode != GpuDetectionMode::kUseCache) tell_refused_cards(checks[3], cancel);
                }});
  return checks;
}

EngineCheck probe_engine_version(EngineKind kind, const Path& program,
                                 std::vector<std::string> arguments, const CancelToken& cancel) {
  if (!platform::file_status(program)) return missing_engine(kind, program);
  EngineCheck check{.kind = kind, .path = program, .exists = true};
  const auto output = run_probe({.executable = program, .arguments = std::move(arguments)}, cancel);
  if (!output) {
    check.detail = start_failure_text(program, output.error());
    return check;
  }
  check.version = first_line(output->both_streams());
  check.can_start = output->success();
  check.detail = check.can_start
                     ? "引擎可启动"
                     : fmt::format("帮助命令退出码：{}\n{}", output->termination.exit_code_text(),
                                   process_output_tail(*output));
  return check;
}

EngineCheck check_trainer_health(const Path& trainer, const CancelToken& cancel) {
  EngineCheck check = probe_engine_version(EngineKind::kBrush, trainer, {"--version"}, cancel);
  if (!check.exists) return check;
  if (!check.can_start || check.version != "brush-cli 1.0.0") {
    const std::string cause = check.can_start ? "" : "\n" + check.detail;
    check.can_start = false;
    check.detail =
        "需要 KestranoBrush kestrano-v1.0.0 的无界面 brush-cli；请重新准备 Brush" + cause;
    return check;
  }
  const auto output = run_probe({.executable = trainer, .arguments = {"--help"}}, cancel);
  if (!output) {
    check.can_start = false;
    check.detail = start_failure_text(trainer, output.error());
    return check;
  }
  std::vector<std::string_view> missing(std::begin(kTrainerOptions), std::end(kTrainerOptions));
  const std::string help = output->both_streams();
  for (std::string_view word : words(help)) std::erase(missing, word);
  check.can_start = output->success() && missing.empty();
  check.detail = check.can_start
                     ? "KestranoBrush kestrano-v1.0.0 无界面 CLI 可启动；GPU 训练将在任务中验证"
                     : "KestranoBrush CLI 参数检查失败，缺失参数：" + join(missing, ", ");
  return check;
}

EngineCheck missing_engine(EngineKind kind, const Path& program) {
  return {.kind = kind, .path = program, .detail = "未找到 " + shown(program)};
}

std::string start_failure_text(const Path& program, const Error& error) {
  if (error.kind() != Error::Kind::kEngineTimeout) return error.text();
  return Error::engine_start(shown(program), "没有响应；请重新安装该引擎").text();
}

std::optional<std::string> first_line(std::string_view output) {
  for (std::string_view line : lines(output))
    if (!trim(line).empty()) return std::string(trim(line));
  return std::nullopt;
}

}  // namespace torvane::engines
