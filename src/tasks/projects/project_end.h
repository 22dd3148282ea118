// What a task's project says of the end of its run. Whoever calls holds the generation lock.
#pragma once

#include "tasks/records/task_record.h"

namespace torvane::tasks {

// A run that was stopped before it could say so in the project's own document has left it
// "running", or as the run before it.
void settle_project(const TaskRecord& task);

// The task's record tells of the published model from now on.
void finish_publication(const Path& project);

}  // namespace torvane::tasks
