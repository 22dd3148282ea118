// Libraries that a program loads only when it needs them.
#pragma once

#include "base/paths.h"

namespace torvane::platform {

// A function of the library, which stays loaded; null where there is no such library or function. A
// name without a folder is looked for where the system has its libraries.
void* library_function(const Path& library, const char* name);

}  // namespace torvane::platform
