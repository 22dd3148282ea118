#include "mcp/exports/export_tools.h"

#include "json/record.h"
#include "mcp/arguments.h"
#include "mcp/exports/export_view.h"

namespace torvane::mcp {

JSON_RECORD(OneExport, kRefuseUnknown, required("export_id", &OneExport::export_id));
JSON_RECORD(ConfirmExport, kRefuseUnknown, required("export_id", &ConfirmExport::export_id),
            required("confirmation_id", &ConfirmExport::confirmation_id),
            required("accepted", &ConfirmExport::accepted));

ServiceResult<json::Value> start_model_export(const AgentContext& context,
                                              const StartExport& request) {
  TRY(check_client_request_id(request.client_request_id));
  return describe_export(TRY(context.exports.start(request, context.tasks)));
}

ServiceResult<json::Value> get_model_export_status(const AgentContext& context,
                                                   const OneExport& request) {
  return describe_export(TRY(context.exports.find(request.export_id)));
}

ServiceResult<json::Value> confirm_model_export(const AgentContext& context,
                                                const ConfirmExport& request) {
  const auto& [export_id, confirmation_id, accepted] = request;
  return describe_export(TRY(context.exports.answer(export_id, confirmation_id, accepted)));
}

ServiceResult<json::Value> cancel_model_export(const AgentContext& context,
                                               const OneExport& request) {
  return describe_export(TRY(context.exports.cancel(request.export_id)));
}

}  // namespace torvane::mcp
