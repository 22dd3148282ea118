#include "commands/tasks/shared_tasks.h"

#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(OneTask, required("taskId", &OneTask::task_id));

ServiceResult<std::vector<tasks::TaskRecord>> get_shared_tasks(Services& services) {
  return services.tasks.list();
}

ServiceResult<tasks::TaskRecord> get_shared_task(Services& services, const OneTask& request) {
  return services.tasks.find(request.task_id);
}

ServiceResult<> delete_shared_task(Services& services, const OneTask& request) {
  return services.tasks.delete_task(request.task_id);
}

}  // namespace torvane::commands
