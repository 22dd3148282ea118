#pragma once

#include "commands/services.h"
#include "tasks/logs/log_reader.h"
#include "wording/dictionary.h"

namespace torvane::commands {

struct ReadSharedTaskLogs {
  tasks::LogRequest request;
  std::optional<wording::Language> language;  // absent: as it is written
  static const json::Type& json();
};

ServiceResult<tasks::LogPage> read_shared_task_logs(Services& services,
                                                    const ReadSharedTaskLogs& arguments);

}  // namespace torvane::commands
