// Ends what this program has started when the program itself is killed and can't do it any more.
#pragma once

#include <string>

namespace torvane::platform {

// The variable by which a guard finds our children and theirs, whatever became of them.
inline constexpr const char* kGuardVariable = "TORVANE_STARTED_BY";

// Its value for children of this program. Ask for it before each start: it sees to it that the
// guard is there. Every process with this value ends at the latest with this program.
std::string guarded_by();

}  // namespace torvane::platform
