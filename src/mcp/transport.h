// Agents come by HTTP: one message in a POST to /mcp, its answer in the reply.
#pragma once

#include "mcp/agent_context.h"
#include "net/http_server.h"

namespace torvane::mcp {

// `port` is the server's own. Refuses pages of other servers, also those whose host name leads
// here.
net::HttpResponse answer_agent(const AgentContext& context, uint16_t port,
                               const net::HttpRequest& request);

}  // namespace torvane::mcp
