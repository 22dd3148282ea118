// What holds for all new models: where they go, and how they are planned.
#pragma once

#include "commands/services.h"
#include "project/app_settings.h"

namespace torvane::commands {

struct SetProjectsRoot {
  Path projects_root;
  static const json::Type& json();
};
struct SetPlannerEnabled {
  bool enabled = true;
  static const json::Type& json();
};

// Models that exist stay where they are. Refuses a folder that can't hold any.
Result<project::AppSettings> set_projects_root(Services& services, const SetProjectsRoot& request);
Result<project::AppSettings> set_planner_enabled(Services& services,
                                                 const SetPlannerEnabled& request);

}  // namespace torvane::commands
