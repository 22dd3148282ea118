#include "engines/colmap/health.h"

#include <algorithm>

#include "base/text.h"
#include "base/threads.h"
#include "engines/colmap/caspar.h"
#include "engines/colmap/log_line.h"
#include "engines/colmap/version.h"
#include "engines/engine_manifest.h"
#include "engines/probe.h"
#include "platform/files.h"

namespace torvane::engines {
namespace {

using process::ColmapAccelerationStatus;
using process::ColmapBackend;
using Reason = process::AccelerationReasonCode;

constexpr std::string_view kOtherBuild =
    "COLMAP 版本/commit 不匹配；请安装锁定的 COLMAP 4.2.1 引擎包";

// The subcommands that the pipeline runs, with the options that it passes.
const struct {
  std::string_view name;
  std::vector<std::string_view> options;
} kCommands[] = {
    {"feature_extractor",
     {"--database_path", "--image_path", "--image_list_path", "--ImageReader.camera_model",
      "--ImageReader.mask_path", "--ImageReader.existing_camera_id"}},
    {"sequential_matcher", {"--database_path", "--SequentialMatching.overlap"}},
    {"exhaustive_matcher", {"--database_path"}},
    {"matches_importer", {"--database_path", "--match_list_path", "--match_type"}},
    {"mapper",
     {"--database_path", "--image_path", "--input_path", "--output_path",
      "--Mapper.image_list_path", "--Mapper.fix_existing_frames"}},
    {"bundle_adjuster", {"--input_path", "--output_path"}},
};

struct HelpTexts {
  std::string of_extractor, of_matcher, joined;
  bool complete = true;  // every command ran and has its options
};

// Whoever wants to know whether the engine works gets what it says now.
Result<HelpTexts> read_help(const Path& colmap, GpuDetectionMode mode, const CancelToken& cancel) {
  std::array<process::EngineProcessOutput, std::size(kCommands)> outputs;
  TRY(parallel_for(outputs.size(), cancel, [&](size_t i) -> Result<> {
    const Probe probe{.executable = colmap, .arguments = {std::string(kCommands[i].name), "-h"}};
    const auto ask = mode == GpuDetectionMode::kForceFresh ? run_probe : probe_once;
    outputs[i] = TRY(ask(probe, cancel));
    return {};
  }));
  HelpTexts help;
  for (size_t i = 0; i < outputs.size(); ++i) {
    const auto& [command, options] = kCommands[i];
    const std::string text = outputs[i].both_streams();
    help.complete &= outputs[i].success() && std::ranges::all_of(options, [&](std::string_view o) {
                       return text.contains(o);
                     });
    if (command == "feature_extractor") help.of_extractor = text;
    if (command == "sequential_matcher") help.of_matcher = text;
    help.joined += text;
  }
  return help;
}

std::optional<ColmapCliFamily> cli_family(const HelpTexts& help) {
  const auto family = find_cli_family(help.of_extractor, extraction_options);
  return family == find_cli_family(help.of_matcher, matching_options) ? family : std::nullopt;
}

std::string_view family_label(const std::optional<ColmapCliFamily>& family) {
  if (!family) return "不支持的 CLI";
  return family == ColmapCliFamily::kModern4 ? "COLMAP 4.x CLI" : "COLMAP 3.9 CLI";
}

// CUDA's libraries lie in the package of the program, whose "bin" folder holds it.
bool has_cuda_runtime_files(const Path& colmap) {
  const Path folder = colmap.parent_path();
  const Path package = folder.filename() == "bin" ? folder.parent_path() : folder;
  bool runtime = false, random = false;
  std::error_code error;
  using Walk = std::filesystem::recursive_directory_iterator;
  for (Walk file(package, std::filesystem::directory_options::skip_permission_denied, error);
       !error && file != Walk(); file.increment(error)) {
    const std::string name = lower_ascii(file->path().filename().native());
    runtime |= name.contains("cudart64_") || name.starts_with("libcudart.so");
    random |= name.contains("curand64_") || name.starts_with("libcurand.so");
  }
  return runtime && random;
}

// Whether the build works on the processor only; nothing when nobody says so.
std::optional<bool> is_cpu_only(const Path& colmap, const HelpTexts& help) {
  const std::string text = lower_ascii(help.joined);
  const auto says = [&](std::string_view words) { return text.contains(words); };
  if (says("with cuda") || says("with gpu support") || has_cuda_runtime_files(colmap)) return false;
  if (says("cuda: no") || says("cuda support: no") || says("without cuda") ||
      says("no cuda support") || says("without gpu support"))
    return true;
  return std::nullopt;
}

ColmapAccelerationStatus on_processor(const EnginePaths& engines, Reason code, std::string reason) {
  return {.detection_state = process::GpuDetectionState::kUnavailable,
          .reason_code = code,
          .reason = std::move(reason),
          .requirements = read_colmap_cuda_requirements(engines.root)
                              .value_or(process::AccelerationRequirements{"580.00", "7.5"})};
}

ColmapAccelerationStatus acceleration(const EnginePaths& engines, bool built_with_cuda,
                                      GpuDetectionMode mode, const CancelToken& cancel) {
  if (!built_with_cuda) {
    return on_processor(engines, Reason::kColmapCudaUnavailable,
                        "内置 COLMAP 未检测到完整 CUDA 运行时，已使用 CPU");
  }
  const auto requirements = read_colmap_cuda_requirements(engines.root);
  if (!requirements) {
    return on_processor(engines, Reason::kRequirementsUnavailable,
                        requirements.error().detail() + "，已为兼容性使用 CPU");
  }
  return detect_acceleration(*requirements, mode, cancel);
}

std::string summary(const EngineCheck& check) {
  const std::string_view label = family_label(check.colmap_cli_family);
  if (!check.cpu_only) {
    return fmt::format("三个必需命令可启动；{}；未明确报告 CUDA 构建状态", label);
  }
  if (*check.cpu_only) {
    return fmt::format("三个必需命令可启动；{}；帮助输出明确报告无 CUDA", label);
  }
  return fmt::format("{}；{}", label, check.acceleration->reason);
}

}  // namespace

EngineCheck check_colmap_health(const EnginePaths& engines, GpuDetectionMode mode,
                                const CancelToken& cancel) {
  const Path& colmap = engines.colmap;
  if (!platform::file_status(colmap)) {
    EngineCheck check = missing_engine(EngineKind::kColmap, colmap);
    check.acceleration =
        on_processor(engines, Reason::kColmapUnavailable, "未找到 COLMAP：" + shown(colmap));
    return check;
  }
  EngineCheck check{.kind = EngineKind::kColmap, .path = colmap, .exists = true};
  const auto help = read_help(colmap, mode, cancel);
  if (!help) {
    check.detail = start_failure_text(colmap, help.error());
    check.acceleration =
        on_processor(engines, Reason::kColmapUnavailable, "COLMAP 无法启动：" + check.detail);
    return check;
  }

  const bool known_build = check_colmap_version_banner(help->of_extractor);
  check.version = first_line(help->joined);
  if (check.version)
    if (const auto logged = parse_log_line(*check.version))
      check.version = std::string(logged->message);
  check.colmap_cli_family = cli_family(*help);
  check.cpu_only = is_cpu_only(colmap, *help);
  check.can_start = help->complete && known_build && check.colmap_cli_family;
  if (!check.can_start) {
    const std::string_view problem = !check.colmap_cli_family
                                         ? "COLMAP 缺少 Torvane 所需的 SIFT 提取或匹配参数"
                                     : known_build ? "COLMAP 必需命令无法正常启动"
                                                   : kOtherBuild;
    check.acceleration = on_processor(engines, Reason::kColmapUnavailable, std::string(problem));
    check.detail = known_build ? problem : kOtherBuild;
    return check;
  }

  check.acceleration = acceleration(engines, check.cpu_only == false, mode, cancel);
  std::optional<uint32_t> card;
  if (check.acceleration->backend == ColmapBackend::kGpu && check.acceleration->device)
    card = check.acceleration->device->index;
  check.detail =
      fmt::format("{}；{}", summary(check), check_caspar_capability(card, colmap, cancel).reason);
  return check;
}

ColmapAccelerationStatus colmap_acceleration_status(const EnginePaths& engines,
                                                    GpuDetectionMode mode,
                                                    const CancelToken& cancel) {
  return *check_colmap_health(engines, mode, cancel).acceleration;
}

}  // namespace torvane::engines
