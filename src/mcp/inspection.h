// What the captures are that an agent names, before a model is made of them. Their files, and those
// of a project that they are added to, must lie where the user lets agents read.
#pragma once

#include "mcp/agent_context.h"
#include "pipeline/inputs/capture_analysis.h"
#include "pipeline/reshoot/base_project/inspection.h"
#include "tasks/requests/generation_requests.h"

namespace torvane::mcp {

struct Inspection {
  // The user's answers belong to these two.
  Uuid preflight_id;
  std::string identity;

  presets::GenerationPolicy policy;
  std::vector<pipeline::CaptureInput> captures;
  std::vector<pipeline::CaptureAnalysis> analyses;         // one for each of them
  std::optional<pipeline::BaseProjectInspection> project;  // that they are added to
  Quality quality = Quality::kFast;
  bool single_path = false;  // the agent has named nothing but a path, and is answered so
};

// The same question about the same files has the same id, as long as not many others came since.
ServiceResult<Inspection> inspect(const AgentContext& context,
                                  const tasks::InspectCaptures& request);
ServiceResult<Inspection> inspect(const AgentContext& context, const tasks::InspectPath& request);

}  // namespace torvane::mcp
