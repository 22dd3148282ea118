// A task as agents see it: bounded, without what is private to the user and to other callers.
#pragma once

#include "base/service_error.h"
#include "tasks/records/task_record.h"

namespace torvane::mcp {

ServiceResult<json::Value> describe_task(tasks::TaskRecord task);

}  // namespace torvane::mcp
