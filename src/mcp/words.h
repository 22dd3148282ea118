// All words of the program that agents read, without what is private to the user. They are in
// English, but for those that agents show to the user.
#pragma once

#include "mcp/agent_context.h"

namespace torvane::mcp {

std::string in_english(std::string_view text);

// {code, reason, message, task_id, run_id, details} of a call that was refused. The arguments are
// its own: the agent may read again what it has sent.
json::Value describe_failure(const AgentContext& context, const ServiceError& error,
                             const json::Value& arguments = {});
// Why a run has failed. The folder is that of its project.
std::string told_to_agents(const AgentContext& context, const tasks::TaskError& error,
                           const std::optional<Path>& project);

}  // namespace torvane::mcp
