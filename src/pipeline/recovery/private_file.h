// SQLite writes in place. What it is given must be the project's own.
#pragma once

#include "base/result.h"

namespace torvane::pipeline {

// A regular file below the root, reached through no link that leads elsewhere, and under no other
// name. Says whether it exists.
Result<bool> check_private_file(const Path& root, const Path& file);

std::unexpected<Error> unsafe_file_error(std::string_view message);

}  // namespace torvane::pipeline
