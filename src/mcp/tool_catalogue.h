// The tools as agents are told of them: their descriptions, and the schemas of their arguments and
// replies. schemas/tools.json has them in the order of the list; {"shape": "task"} there stands for
// a schema of schemas/shapes.json.
#pragma once

#include "json/value.h"

namespace torvane::mcp {

const json::Value& tool_catalogue();

}  // namespace torvane::mcp
