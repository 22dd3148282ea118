// An agent makes a task, when the user has answered all questions. Asking a second time gives the
// same task.
#pragma once

#include "mcp/agent_context.h"

namespace torvane::mcp {

// From a path, or from several captures in "inputs".
ServiceResult<json::Value> create_generation_task(const AgentContext& context,
                                                  const json::Value& arguments);

}  // namespace torvane::mcp
