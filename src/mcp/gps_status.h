// Whether the photos of a folder know where they were taken. That is looked up while nobody waits:
// the answer is there when an agent asks again.
#pragma once

#include "base/paths.h"
#include "json/value.h"

namespace torvane::mcp {

// {"detected": ..., "status": "pending", "checked" or "unavailable"}
json::Value gps_status(const Path& input, const std::string& identity);

}  // namespace torvane::mcp
