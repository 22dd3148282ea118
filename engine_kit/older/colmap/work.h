#pragma once

#include "arguments.h"

namespace colmap {

// Lets 3.8 do the command and puts its files into the form of 4.2. Returns how it ended, as
// waitpid() tells it.
torvane::Result<int> do_command(const Command& command, Options options);

}  // namespace colmap
