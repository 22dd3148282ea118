// The folders of a project in the file manager.
#pragma once

#include "commands/services.h"

namespace torvane::commands {

enum class ProjectLocation { kProject, kLogs, kSource };
ENUM_NAMES(ProjectLocation, "project", "logs", "source");

struct OpenProjectLocation {
  std::string project_id;
  ProjectLocation location = ProjectLocation::kProject;
  static const json::Type& json();
};

Result<> open_project_location(Services& services, const OpenProjectLocation& request);

}  // namespace torvane::commands
