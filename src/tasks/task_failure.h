// A failed run as its task's record keeps it and as callers are told.
#pragma once

#include "base/service_error.h"
#include "tasks/records/task_record.h"

namespace torvane::tasks {

// The record still shows the stage at which it failed.
TaskError describe_failure(const Error& error, const TaskRecord& task);

// For a run that could not begin: the failure travels in the details.
ServiceError run_failure_error(const Error& error, const std::optional<Uuid>& task_id,
                               const std::optional<Uuid>& run_id);

}  // namespace torvane::tasks
