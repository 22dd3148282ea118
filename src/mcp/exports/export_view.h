// An export as agents see it.
#pragma once

#include "mcp/agent_context.h"
#include "mcp/exports/export_job.h"

namespace torvane::mcp {

// A repeated request gives an export that was there before.
ServiceResult<json::Value> describe_export(const AgentContext& context, const ExportJob& job,
                                           bool is_repeated = false);

}  // namespace torvane::mcp
