// The tasks of this computer, which agents and the user share.
#pragma once

#include "mcp/agent_context.h"
#include "tasks/logs/log_reader.h"
#include "tasks/start_reply.h"

namespace torvane::mcp {

struct ListRequest {
  std::optional<std::string> cursor;  // the last task of the page before
  std::optional<uint64_t> limit;
  static const json::Type& json();
};
struct TaskRequest {
  Uuid task_id;
  static const json::Type& json();
};
struct CancelRequest {
  Uuid task_id, run_id;
  static const json::Type& json();
};
struct StartTaskRequest {
  Uuid task_id;
  std::optional<Uuid> retry_failed_run_id;
  std::optional<process::GpuSelection> gpu_selection;
  static const json::Type& json();
};
struct ResumeRequest {
  Uuid task_id;
  Uuid expected_run_id;  // the last one that the agent knows of
  std::optional<process::GpuSelection> gpu_selection;
  static const json::Type& json();
};

ServiceResult<json::Value> list_tasks(const AgentContext& context, const ListRequest& request);
ServiceResult<json::Value> get_task_status(const AgentContext& context, const TaskRequest& request);
ServiceResult<json::Value> cancel_task(const AgentContext& context, const CancelRequest& request);
ServiceResult<tasks::TaskStartReply> start_task(const AgentContext& context,
                                                const StartTaskRequest& request);
ServiceResult<tasks::TaskStartReply> resume_task(const AgentContext& context,
                                                 const ResumeRequest& request);
ServiceResult<tasks::LogPage> read_task_logs(const AgentContext& context,
                                             const tasks::LogRequest& request);

}  // namespace torvane::mcp
