// All words of the program that agents read: the sentences that people read elsewhere, without what
// is private to the user. What helps is told by the agents' tools. They are in English alone,
// because every word stays in the conversation; agents speak the user's language themselves.
#pragma once

#include "mcp/agent_context.h"
#include "wording/failure.h"

namespace torvane::mcp {

std::string in_english(std::string_view text);

// {"code": ..., "message": ..., ...}. The arguments are those of the call that
// was refused: the agent may read again what it has sent.
json::Value describe_failure(const AgentContext& context, const ServiceError& error,
                             const json::Value& arguments = {});
// Of work that has ended later. The folder is that of its project.
json::Value describe_failure(const AgentContext& context, const wording::StoredFailure& failure,
                             const std::optional<Path>& project);

}  // namespace torvane::mcp
