// May COLMAP use a graphics card of this machine, and if not, why? Never an error: whatever goes
// wrong ends as "on the processor", with the reason.
#pragma once

#include "engines/graphics_cards/nvidia_devices.h"

namespace torvane::engines {

// The card's driver and compute capability are known and new enough.
bool meets(const process::GpuDeviceInfo& device, const process::AccelerationRequirements& minimum);

process::ColmapAccelerationStatus validate_acceleration_requirement(
    const std::vector<process::GpuDeviceInfo>& devices,
    const process::AccelerationRequirements& requirements);

// `last` is the last good answer of this program, if there was one lately: a card doesn't vanish
// because its driver is busy.
process::ColmapAccelerationStatus fallback_to_last_valid_detection(
    NvidiaSmiFailure failure, const process::AccelerationRequirements& requirements,
    const std::optional<process::ColmapAccelerationStatus>& last);

enum class GpuDetectionMode {
  kUseCache,       // an answer of the last ten minutes is good enough, and nobody waits for another
  kSingleAttempt,  // ask now, once
  kForceFresh,     // ask now, up to three times; no earlier answer stands in for a failure
};

// Asks the driver. One detection runs at a time.
process::ColmapAccelerationStatus detect_acceleration(
    const process::AccelerationRequirements& requirements, GpuDetectionMode mode,
    const CancelToken& cancel);

}  // namespace torvane::engines
