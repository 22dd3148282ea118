// The page encodes the models that agents export: it says that it is there, hears of the work by
// events and tells how far it is. The file itself goes the way of the user's own exports.
#pragma once

#include "commands/services.h"

namespace torvane::commands {

inline constexpr Event<mcp::ModelExportWork> kModelExportWork{"mcp-model-export-work"};
inline constexpr Event<mcp::ModelExportControl> kModelExportControl{"mcp-model-export-control"};

struct ExportExecutor {
  Uuid executor_id;  // a new one for each page
  static const json::Type& json();
};
ServiceResult<> mcp_export_executor_ready(Services& services, const ExportExecutor& request);
ServiceResult<> mcp_export_executor_stopped(Services& services, const ExportExecutor& request);

struct UpdateModelExport {
  mcp::ExecutorUpdate update;
  static const json::Type& json();
};
ServiceResult<> update_mcp_model_export(Services& services, const UpdateModelExport& request);

}  // namespace torvane::commands
