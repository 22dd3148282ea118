#include "commands/settings/engine_health.h"

#include "engines/colmap/health.h"

namespace torvane::commands {

Result<std::vector<engines::EngineCheck>> check_engines(Services& services) {
  return engines::check_all_engines(services.engines, engines::GpuDetectionMode::kForceFresh,
                                    services.closing);
}

Result<process::ColmapAccelerationStatus> check_colmap_acceleration(Services& services) {
  return engines::colmap_acceleration_status(
      services.engines, engines::GpuDetectionMode::kSingleAttempt, services.closing);
}

}  // namespace torvane::commands
