#pragma once

#include <set>

#include "base/result.h"

namespace torvane::reconstruction {

using NameSet = std::set<std::string, std::less<>>;

// The names in a list that COLMAP is given: one a line, taken as they are. None may come twice.
// `owner` begins the message then.
Result<NameSet> read_name_list(const Path& list, std::string_view owner);

}  // namespace torvane::reconstruction
