// A project's status is that of its newest task.
#pragma once

#include "base/enumerations.h"

namespace torvane::commands {

ProjectSummaryStatus project_status(TaskStatus status);

}  // namespace torvane::commands
