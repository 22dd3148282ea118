// Agents look at captures before they make a model of them. Nothing is changed by it.
#pragma once

#include "mcp/agent_context.h"

namespace torvane::mcp {

struct InspectReshootRequest {
  Uuid base_project_id;  // of the finished project that the capture is to be added to
  Path input_path;
  Quality quality = Quality::kFast;
  static const json::Type& json();
};

// Of a path, or of several captures in "inputs".
ServiceResult<json::Value> inspect_generation_input(const AgentContext& context,
                                                    const json::Value& arguments);
ServiceResult<json::Value> inspect_reshoot_input(const AgentContext& context,
                                                 const InspectReshootRequest& request);

}  // namespace torvane::mcp
