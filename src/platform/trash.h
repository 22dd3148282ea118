// The desktop's trash: what was moved there can be had back from the user's file manager.
#pragma once

#include "base/result.h"

namespace torvane::platform {

// By renaming only: nothing is copied or lost, however large it is. Disks other than the home
// folder's have a trash of their own.
Result<> move_to_trash(const Path& path);

}  // namespace torvane::platform
