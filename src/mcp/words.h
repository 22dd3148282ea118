// All words of the program that agents read: the sentences that people read elsewhere, in English
// and in Chinese, without what is private to the user. What helps is told by the agents' tools.
#pragma once

#include "mcp/agent_context.h"
#include "wording/failure.h"

namespace torvane::mcp {

std::string in_english(std::string_view text);

// The text as a member of what the agent is told: {"warning": English, "warning_zh": Chinese}. The
// second one only where it differs.
void tell(json::Value& view, const std::string& member, std::string_view text);

// {"code": ..., "message": ..., "message_zh": ..., ...}. The arguments are those of the call that
// was refused: the agent may read again what it has sent.
json::Value describe_failure(const AgentContext& context, const ServiceError& error,
                             const json::Value& arguments = {});
// Of work that has ended later. The folder is that of its project.
json::Value describe_failure(const AgentContext& context, const wording::StoredFailure& failure,
                             const std::optional<Path>& project);

}  // namespace torvane::mcp
