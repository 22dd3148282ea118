// Can the program work for an agent now, and what can it do?
#pragma once

#include "mcp/agent_context.h"

namespace torvane::mcp {

ServiceResult<json::Value> get_app_status(const AgentContext& context,
                                          const json::Value& arguments);

}  // namespace torvane::mcp
