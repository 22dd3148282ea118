// Room for what only 3.8 gets to see.
#pragma once

#include "base/result.h"

namespace colmap {

// A new folder that is removed when this process has ended, however it ends.
torvane::Result<torvane::Path> make_temporary_folder();

}  // namespace colmap
