// The graphics card that trains when an agent starts a generation. Where there are several, the
// user has the say.
#pragma once

#include "mcp/agent_context.h"
#include "process/hardware.h"

namespace torvane::mcp {

// The card that was asked for, else the one that was chosen earlier, else what the user's settings
// say. "CONFIRMATION_REQUIRED" with the question in its details where none of them settles it.
ServiceResult<process::GpuSelection> choose_gpu(
    const AgentContext& context, const std::optional<process::GpuSelection>& requested,
    const std::optional<process::GpuSelection>& earlier);

// At least one; "GPU_UNAVAILABLE" where there is none.
ServiceResult<process::GpuDeviceList> find_cards(const AgentContext& context);

// {"devices": [...], "recommended_device_id": ...}
json::Value describe_cards(const process::GpuDeviceList& cards);

}  // namespace torvane::mcp
