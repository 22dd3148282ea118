// A task as agents see it: short, because every reply stays in their conversation, and without what
// is private to the user and to other callers.
#pragma once

#include "mcp/agent_context.h"

namespace torvane::mcp {

ServiceResult<json::Value> describe_task(const AgentContext& context,
                                         const tasks::TaskRecord& task);
// As one of many.
ServiceResult<json::Value> list_task(const AgentContext& context, const tasks::TaskRecord& task);
// The failure that has ended its latest run.
json::Value describe_task_error(const AgentContext& context, const tasks::TaskRecord& task);

}  // namespace torvane::mcp
