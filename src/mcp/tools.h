// What agents can do. Each tool is a function and a line in the table of tools.cpp; its name and
// the schemas of its arguments and reply stand in schemas/tools.json.
#pragma once

#include "mcp/agent_context.h"

namespace torvane::mcp {

ServiceResult<json::Value> call_agent_tool(const AgentContext& context, std::string_view name,
                                           const json::Value& arguments);

}  // namespace torvane::mcp
