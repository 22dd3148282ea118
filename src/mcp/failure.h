// What an agent is told when something has failed: the sentences that people read elsewhere, in
// English and in Chinese, without what is private to the user.
#pragma once

#include "mcp/agent_context.h"

namespace torvane::mcp {

// {"code": ..., "message": ..., "message_zh": ..., ...}
json::Value describe_failure(const AgentContext& context, const ServiceError& error);
// The same for the failure that has ended the task's latest run.
json::Value describe_task_error(const AgentContext& context, const tasks::TaskRecord& task);

}  // namespace torvane::mcp
