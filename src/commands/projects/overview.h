// The list of models.
#pragma once

#include "commands/services.h"
#include "pipeline/project_list/project_summary.h"

namespace torvane::commands {

// Each project has the status of its newest task.
Result<pipeline::ProjectOverview> get_project_overview(Services& services);

}  // namespace torvane::commands
