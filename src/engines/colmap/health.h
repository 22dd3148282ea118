// Is this the COLMAP that the system drives, and may it use a graphics card?
#pragma once

#include "engines/health.h"

namespace torvane::engines {

// Always with an acceleration status.
EngineCheck check_colmap_health(const EnginePaths& engines, GpuDetectionMode mode,
                                const CancelToken& cancel);

// COLMAP's check for those who only want to know about the card.
process::ColmapAccelerationStatus colmap_acceleration_status(const EnginePaths& engines,
                                                             GpuDetectionMode mode,
                                                             const CancelToken& cancel);

}  // namespace torvane::engines
