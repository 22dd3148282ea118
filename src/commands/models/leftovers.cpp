#include "commands/models/leftovers.h"

#include "platform/files.h"
#include "project/app_settings.h"
#include "project/catalog.h"

namespace torvane::commands {

void remove_unfinished_models() {
  constexpr std::chrono::seconds kAnyAge(0);
  if (const auto projects = project::load_project_index())
    for (const project::ProjectIndexEntry& project : *projects) {
      platform::remove_abandoned(project.path, ".torvane-", ".tmp", kAnyAge);
      platform::remove_abandoned(project.path, ".edit-", ".ply.tmp", kAnyAge);
    }
  if (const auto settings = project::load_app_settings())
    platform::remove_abandoned(settings->projects_root, ".import-", ".tmp", kAnyAge);
}

}  // namespace torvane::commands
