// An export as agents see it.
#pragma once

#include "mcp/exports/export_job.h"

namespace torvane::mcp {

ServiceResult<json::Value> describe_export(const ExportJob& job);

}  // namespace torvane::mcp
