#pragma once

#include "commands/one_project.h"
#include "commands/services.h"

namespace torvane::commands {

// To the trash of the desktop, from which the user can take it back. Captures are never touched.
Result<> delete_project(Services& services, const OneProject& request);

}  // namespace torvane::commands
