// Photos for 3.8, which can't read all that 4.2 can.
#pragma once

#include "base/result.h"

namespace colmap {

// The folder itself where 3.8 can read all pictures in it. Where PNG files have 16 bits a channel,
// a temporary one: links to the other pictures, and copies of these with 8 bits, which is what 4.2
// makes of them too.
torvane::Result<torvane::Path> readable_pictures(const torvane::Path& folder);

}  // namespace colmap
