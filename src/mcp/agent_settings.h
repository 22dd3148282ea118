// What the user has settled for agents, before it holds.
#pragma once

#include "base/service_error.h"
#include "project/app_settings.h"

namespace torvane::mcp {

struct CheckedSettings {
  project::McpSettings settings;  // folders without links, the one below among them
  Path default_input_root;        // where the user can always put something for agents
};

// Makes the default folder when agents are allowed.
ServiceResult<CheckedSettings> check_settings(project::McpSettings settings);

// As it stands, whether it exists or not.
Path default_input_root(const project::AppSettings& settings);

}  // namespace torvane::mcp
