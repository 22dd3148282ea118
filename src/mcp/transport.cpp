#include "mcp/transport.h"

#include "json/json.h"
#include "mcp/protocol.h"

namespace torvane::mcp {
namespace {

using json::Value;

constexpr uint64_t kMessageLimit = 4 << 20;
constexpr size_t kMostMessages = 100;  // at once; the list of tools alone fills 40 KB
constexpr int kUnreadable = -32700;

bool is_admitted(const net::HttpRequest& request, uint16_t port) {
  const std::string by_address = fmt::format("127.0.0.1:{}", port);
  const std::string by_name = fmt::format("localhost:{}", port);
  const auto host = request.header("Host");
  if (host != by_address && host != by_name) return false;
  const auto origin = request.header("Origin");
  return !origin || *origin == "http://" + by_address || *origin == "http://" + by_name;
}

net::HttpResponse reply(int status, const Value& message) {
  auto text = json::compact_text(message);
  if (!text) return {.status = 500};
  return {.status = status, .content_type = "application/json", .body = *std::move(text)};
}

// Older agents may send several messages at once.
net::HttpResponse answer_all(const AgentContext& context, const json::Array& messages) {
  json::Array answers;
  for (const Value& message : messages)
    if (auto answer = answer_message(context, message)) answers.push_back(*std::move(answer));
  if (answers.empty()) return {.status = 202};
  return reply(200, answers);
}

}  // namespace

net::HttpResponse answer_agent(const AgentContext& context, uint16_t port,
                               const net::HttpRequest& request) {
  if (!is_admitted(request, port)) return {.status = 403};
  if (request.path != "/mcp" && !request.path.starts_with("/mcp/")) return {.status = 404};
  if (request.method != "POST") return {.status = 405, .headers = {{"Allow", "POST"}}};

  const auto body = request.read_body(kMessageLimit);
  if (!body) return {.status = 400};
  if (!*body) return {.status = 413};
  const auto version = request.header("MCP-Protocol-Version");
  if (version && !is_supported_version(*version))
    return reply(400, protocol_error(nullptr, kInvalidRequest, "Unsupported protocol version"));
  const auto message = json::read<Value>(**body);
  if (!message) return reply(400, protocol_error(nullptr, kUnreadable, "Parse error"));
  if (const auto* several = message->array(); several && !several->empty())
    return several->size() > kMostMessages ? net::HttpResponse{.status = 413}
                                           : answer_all(context, *several);
  const auto answer = answer_message(context, *message);
  return answer ? reply(200, *answer) : net::HttpResponse{.status = 202};
}

}  // namespace torvane::mcp
