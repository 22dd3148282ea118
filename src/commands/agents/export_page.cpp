#include "commands/agents/export_page.h"

#include "commands/exports/model_file.h"
#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(ExportExecutor, required("executorId", &ExportExecutor::executor_id));
JSON_RECORD(UpdateModelExport, required("update", &UpdateModelExport::update));

ServiceResult<> mcp_export_executor_ready(Services& services, const ExportExecutor& request) {
  return services.agent_exports.page_is_ready(request.executor_id);
}

ServiceResult<> mcp_export_executor_stopped(Services& services, const ExportExecutor& request) {
  return services.agent_exports.page_has_left(request.executor_id);
}

ServiceResult<> update_mcp_model_export(Services& services, const UpdateModelExport& request) {
  return services.agent_exports.update(request.update);
}

mcp::DesktopExports exports_for_agents(Services& services) {
  return {.is_busy = [&] { return services.models.running_export().has_value(); },
          .begin =
              [&](const Uuid& project_id, ModelFormat format) {
                return begin_export_for_agent(services, project_id, format);
              },
          .end =
              [&](const Uuid& session_id) {
                (void)services.models.cancel_export(ExportKind::kModel, session_id);
              },
          .send_work = [&](const auto& work) { services.events.send(kModelExportWork, work); },
          .send_control =
              [&](const auto& control) { services.events.send(kModelExportControl, control); }};
}

}  // namespace torvane::commands
