// Whether AI agents on this machine may make and export models, and what they may read.
#pragma once

#include "commands/services.h"

namespace torvane::commands {

struct SetMcpSettings {
  project::McpSettings settings;
  static const json::Type& json();
};

ServiceResult<mcp::McpStatus> get_mcp_settings(Services& services);
// Holds at once.
ServiceResult<mcp::McpStatus> set_mcp_settings(Services& services, const SetMcpSettings& request);

}  // namespace torvane::commands
