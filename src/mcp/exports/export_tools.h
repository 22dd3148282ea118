// Agents export finished models. Every tool answers with the export as it is then.
#pragma once

#include "mcp/agent_context.h"
#include "mcp/exports/model_exports.h"

namespace torvane::mcp {

struct OneExport {
  Uuid export_id;
  static const json::Type& json();
};
struct ConfirmExport {
  Uuid export_id;
  uint64_t confirmation_id = 0;
  bool accepted = false;
  static const json::Type& json();
};

ServiceResult<json::Value> start_model_export(const AgentContext& context,
                                              const StartExport& request);
ServiceResult<json::Value> get_model_export_status(const AgentContext& context,
                                                   const OneExport& request);
ServiceResult<json::Value> confirm_model_export(const AgentContext& context,
                                                const ConfirmExport& request);
ServiceResult<json::Value> cancel_model_export(const AgentContext& context,
                                               const OneExport& request);

}  // namespace torvane::mcp
