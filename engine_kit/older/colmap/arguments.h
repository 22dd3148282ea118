// Command lines of COLMAP 4.2 read, explained and written for 3.8.
#pragma once

#include <map>
#include <string>

#include "base/result.h"
#include "commands.h"
#include "front/program.h"

namespace colmap {

using Options = std::map<std::string, std::string, std::less<>>;  // by name, without "--"

std::string help(const Command& command);

// The options as they were given, or what is wrong with them.
torvane::Result<Options> parse_options(const Command& command, const front::Arguments& arguments);

// The command line for 3.8, or what it cannot do.
torvane::Result<front::Arguments> arguments_for_3_8(const Command& command, const Options& options);

}  // namespace colmap
