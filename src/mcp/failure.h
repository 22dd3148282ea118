// What an agent is told when a tool fails, without what is private to the user.
#pragma once

#include "base/service_error.h"
#include "json/value.h"

namespace torvane::mcp {

// {"code": ..., "message": ..., ...}
json::Value describe_failure(const ServiceError& error);

}  // namespace torvane::mcp
