// A task as agents see it: its whole record, but without the lists that grow with its captures, and
// without what is private to the user and to other callers.
#pragma once

#include "mcp/agent_context.h"

namespace torvane::mcp {

ServiceResult<json::Value> describe_task(const AgentContext& context, tasks::TaskRecord task);

}  // namespace torvane::mcp
