// Programs that are the user's from the moment they run, such as a browser: they outlive this one.
#pragma once

#include <string>
#include <vector>

#include "base/result.h"

namespace torvane::platform {

// In a session of its own, without input and output.
Result<> start_detached(const Path& program, std::vector<std::string> arguments);

// The first file of this name in the folders of PATH.
std::optional<Path> find_program(const std::string& name);

}  // namespace torvane::platform
