#include "commands/agents/agent_settings.h"

#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(SetMcpSettings, required("settings", &SetMcpSettings::settings));

ServiceResult<mcp::McpStatus> get_mcp_settings(Services& services) {
  return services.agents.status();
}

ServiceResult<mcp::McpStatus> set_mcp_settings(Services& services, const SetMcpSettings& request) {
  return services.agents.change_settings(request.settings);
}

}  // namespace torvane::commands
