#include "mcp/tools.h"

#include "base/log.h"
#include "mcp/app_status.h"
#include "mcp/arguments.h"
#include "mcp/creation.h"
#include "mcp/exports/export_tools.h"
#include "mcp/inspection_tools.h"
#include "mcp/task_tools.h"

namespace torvane::mcp {
namespace {

using json::Value;

template <class Reply, class Arguments>
ServiceResult<Value> run(ServiceResult<Reply> (*function)(const AgentContext&, const Arguments&),
                         const AgentContext& context, const Value& arguments) {
  const Reply reply = TRY(function(context, TRY(read_arguments<Arguments>(arguments))));
  return TRY(json::to_value(reply));
}

struct Tool {
  std::string_view name;
  ServiceResult<Value> (*run)(const AgentContext&, const Value& arguments);
};

template <auto function>
Tool tool(std::string_view name) {
  return {name, [](const AgentContext& context, const Value& arguments) {
            return run(function, context, arguments);
          }};
}

#define TOOL(function) tool<function>(#function)

const Tool kAgentTools[] = {
    TOOL(cancel_model_export),   TOOL(cancel_task),
    TOOL(confirm_model_export),  TOOL(create_generation_task),
    TOOL(get_app_status),        TOOL(get_model_export_status),
    TOOL(get_task_status),       TOOL(inspect_generation_input),
    TOOL(inspect_reshoot_input), TOOL(list_tasks),
    TOOL(read_task_logs),        TOOL(resume_task),
    TOOL(start_model_export),    TOOL(start_task),
};

}  // namespace

ServiceResult<Value> call_agent_tool(const AgentContext& context, std::string_view name,
                                     const Value& arguments) {
  const auto tool = std::ranges::find(kAgentTools, name, &Tool::name);
  if (tool == std::end(kAgentTools)) return fail("UNKNOWN_TOOL", "未知工具");
  try {
    // The user may have been asked to restore a model. What is wrong with tasks, their tools tell.
    (void)context.tasks.adopt_restored_projects();
    return tool->run(context, with_whole_numbers(arguments));
  } catch (const std::exception& exception) {  // no memory, for one
    log::error("mcp", "{}: {}", name, exception.what());
    return std::unexpected(ServiceError(Error::message(exception.what())));
  }
}

}  // namespace torvane::mcp
