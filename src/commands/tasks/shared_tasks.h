// The tasks of all who make models on this machine: the user, agents, the console.
#pragma once

#include "commands/services.h"

namespace torvane::commands {

struct OneTask {
  Uuid task_id;
  static const json::Type& json();
};

ServiceResult<std::vector<tasks::TaskRecord>> get_shared_tasks(Services& services);
ServiceResult<tasks::TaskRecord> get_shared_task(Services& services, const OneTask& request);
// One that has no project; others go with theirs.
ServiceResult<> delete_shared_task(Services& services, const OneTask& request);

}  // namespace torvane::commands
