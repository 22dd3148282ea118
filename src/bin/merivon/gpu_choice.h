// Which graphics card `merivon generate` trains on.
#pragma once

#include <optional>
#include <string>

#include "base/result.h"
#include "process/hardware.h"
#include "project/app_settings.h"

namespace torvane::merivon {

// The card that the user names, else the only one, else the remembered one. Nothing where the user
// has to choose.
Result<std::optional<process::GpuSelection>> choose_gpu(const std::optional<std::string>& named,
                                                        const process::GpuDeviceList& cards,
                                                        const project::HardwareSettings& settings);

// Refuses a choice that is still open, and lists what there is.
Result<process::GpuSelection> require_gpu(const std::optional<process::GpuSelection>& choice,
                                          const process::GpuDeviceList& cards);

}  // namespace torvane::merivon
