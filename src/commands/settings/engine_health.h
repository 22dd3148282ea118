// Whether the outside engines are ready. What is wrong with one is an answer, not a failure.
#pragma once

#include "commands/services.h"
#include "engines/health.h"

namespace torvane::commands {

// ffmpeg, ffprobe, COLMAP and the trainer, in this order.
Result<std::vector<engines::EngineCheck>> check_engines(Services& services);
Result<process::ColmapAccelerationStatus> check_colmap_acceleration(Services& services);

}  // namespace torvane::commands
