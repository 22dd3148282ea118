#pragma once

#include "base/result.h"

namespace torvane::reconstruction {

// The names in a list that COLMAP is given: one a line, taken as they are. None may come twice.
// `owner` begins the messages.
Result<std::vector<std::string>> read_name_list(const Path& list, std::string_view owner);

}  // namespace torvane::reconstruction
