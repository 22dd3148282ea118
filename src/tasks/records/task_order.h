// Which task comes first, and which one is meant.
#pragma once

#include "tasks/records/task_record.h"

namespace torvane::tasks {

// As lists show them.
void sort_tasks_newest_first(std::vector<TaskRecord>& tasks);

// It has a run, or had one when its program was killed.
bool is_active(TaskStatus status);

bool can_be_continued(TaskStatus status);

// The console begins tasks and can't continue any: each further run is another program's.
bool is_run_by_console(const TaskRecord& task);

// What the project of its newest task is.
ProjectSummaryStatus project_status(TaskStatus status);

const TaskRecord* first_task_of_project(const std::vector<TaskRecord>& tasks, const Uuid& project);

}  // namespace torvane::tasks
