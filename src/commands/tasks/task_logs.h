#pragma once

#include "commands/services.h"
#include "tasks/logs/log_reader.h"

namespace torvane::commands {

struct ReadSharedTaskLogs {
  tasks::LogRequest request;
  static const json::Type& json();
};

ServiceResult<tasks::LogPage> read_shared_task_logs(Services& services,
                                                    const ReadSharedTaskLogs& arguments);

}  // namespace torvane::commands
