// The Model Context Protocol: what a message of an agent is answered. Every message stands alone,
// and nothing is remembered between two. A tool that fails is an answer too; only what the server
// doesn't know is an error of the protocol.
#pragma once

#include "mcp/agent_context.h"

namespace torvane::mcp {

// Nothing for a message that expects no answer.
std::optional<json::Value> answer_message(const AgentContext& context, const json::Value& message);

inline constexpr int kInvalidRequest = -32600;
json::Value protocol_error(const json::Value& id, int code, std::string_view message);

bool is_supported_version(std::string_view version);

}  // namespace torvane::mcp
