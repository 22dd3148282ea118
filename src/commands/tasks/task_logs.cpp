#include "commands/tasks/task_logs.h"

#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(ReadSharedTaskLogs, required("request", &ReadSharedTaskLogs::request));

ServiceResult<tasks::LogPage> read_shared_task_logs(Services& services,
                                                    const ReadSharedTaskLogs& arguments) {
  const tasks::TaskRecord task = TRY(services.tasks.find(arguments.request.task_id));
  return tasks::read_run_logs(task, arguments.request);
}

}  // namespace torvane::commands
