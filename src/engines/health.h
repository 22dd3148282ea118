// Is this machine ready? Each check runs its engine and answers in words that are shown as they
// are. No check fails: what goes wrong is the answer.
#pragma once

#include "engines/colmap/cli_family.h"
#include "engines/engine_paths.h"
#include "engines/graphics_cards/acceleration.h"

namespace torvane::engines {

enum class EngineKind { kFfmpeg, kFfprobe, kColmap, kBrush };
ENUM_NAMES(EngineKind, "ffmpeg", "ffprobe", "colmap", "brush");

struct EngineCheck {
  EngineKind kind = EngineKind::kFfmpeg;
  Path path;
  bool exists = false;
  bool can_start = false;  // and is the build that this system drives
  std::optional<std::string> version;
  std::optional<bool> cpu_only;
  std::optional<process::ColmapAccelerationStatus> acceleration;  // COLMAP's only
  std::optional<ColmapCliFamily> colmap_cli_family;
  std::string detail;  // what is wrong and what to do, or that all is well
  static const json::Type& json();
};

// ffmpeg, ffprobe, COLMAP and the trainer, in this order and all at the same time.
std::vector<EngineCheck> check_all_engines(const EnginePaths& engines, GpuDetectionMode mode,
                                           const CancelToken& cancel);

// Does it start? The arguments should make it print its version.
EngineCheck probe_engine_version(EngineKind kind, const Path& program,
                                 std::vector<std::string> arguments, const CancelToken& cancel);
EngineCheck check_trainer_health(const Path& trainer, const CancelToken& cancel);

// The answers that all checks have in common.
EngineCheck missing_engine(EngineKind kind, const Path& program);
std::string start_failure_text(const Path& program, const Error& error);
std::optional<std::string> first_line(std::string_view output);

}  // namespace torvane::engines
