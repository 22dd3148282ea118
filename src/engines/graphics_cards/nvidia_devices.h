// The NVIDIA cards of this machine, as their driver's tool lists them.
#pragma once

#include <expected>

#include "base/cancel_token.h"
#include "process/hardware.h"

namespace torvane::engines {

enum class NvidiaSmiFailure { kNotFound, kFailed, kTimeout, kNoGpu, kInvalidOutput };
ENUM_NAMES(NvidiaSmiFailure, "NotFound", "Failed", "Timeout", "NoGpu", "InvalidOutput");

using NvidiaDevices = std::expected<std::vector<process::GpuDeviceInfo>, NvidiaSmiFailure>;
// At most 5 seconds. What happened stands in the engine-health log.
NvidiaDevices query_nvidia_smi(const CancelToken& cancel);
NvidiaDevices parse_nvidia_smi_csv(std::string_view output);

// The same cards by what tells two of one model apart.
struct NvidiaGpuIdentity {
  uint32_t index = 0;
  std::string name;
  std::optional<std::string> pci_bus_id;
  std::optional<std::string> uuid;
};
// Empty when they can't be listed.
std::vector<NvidiaGpuIdentity> query_nvidia_identities(const CancelToken& cancel);
std::vector<NvidiaGpuIdentity> parse_nvidia_identities(std::string_view output);

}  // namespace torvane::engines
