// An export as agents see it.
#pragma once

#include "mcp/agent_context.h"
#include "mcp/exports/export_job.h"

namespace torvane::mcp {

ServiceResult<json::Value> describe_export(const AgentContext& context, const ExportJob& job);

}  // namespace torvane::mcp
