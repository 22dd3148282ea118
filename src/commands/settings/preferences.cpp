#include "commands/settings/preferences.h"

#include "json/record.h"
#include "project/projects_root.h"

namespace torvane::commands {

JSON_RECORD(SetProjectsRoot, required("projectsRoot", &SetProjectsRoot::projects_root));
JSON_RECORD(SetPlannerEnabled, required("enabled", &SetPlannerEnabled::enabled));

Result<project::AppSettings> set_projects_root(Services&, const SetProjectsRoot& request) {
  TRY(project::ensure_writable_projects_root(request.projects_root));
  return project::update_app_settings([&](project::AppSettings& saved) {
    saved.projects_root = request.projects_root;
    return true;
  });
}

Result<project::AppSettings> set_planner_enabled(Services&, const SetPlannerEnabled& request) {
  return project::update_app_settings([&](project::AppSettings& saved) {
    saved.planner_enabled = request.enabled;
    saved.schema_version = std::max(saved.schema_version, project::AppSettings::kCurrentSchema);
    return true;
  });
}

}  // namespace torvane::commands
