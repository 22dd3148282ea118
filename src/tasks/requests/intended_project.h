// The project that a task is going to make.
#pragma once

#include "tasks/records/task_record.h"

namespace torvane::tasks {

// With a new project id and a folder that doesn't exist yet. A task keeps its first intent; later
// ones are built only to compare their intent id and request identity with it.
Result<project::ProjectCreationIntent> build_creation_intent(const TaskRecord& task,
                                                             const Uuid& run_id);

}  // namespace torvane::tasks
