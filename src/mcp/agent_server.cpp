#include "mcp/agent_server.h"

#include "base/log.h"
#include "json/record.h"
#include "mcp/transport.h"

namespace torvane::mcp {

JSON_RECORD(McpStatus, required("settings", &McpStatus::settings),
            required("listening", &McpStatus::listening), nullable("address", &McpStatus::address),
            nullable("defaultInputRoot", &McpStatus::default_input_root),
            nullable("error", &McpStatus::error));

void AgentServer::start() {
  const std::lock_guard lock(mutex_);
  const auto saved = project::load_app_settings();
  if (!saved || !saved->mcp.enabled) return;
  const auto checked = check_settings(saved->mcp);
  if (checked) return restart(*checked);
  status_.error = checked.error().message;
  log::warning("mcp", "Agents can't connect: {}", checked.error().text());
}

ServiceResult<McpStatus> AgentServer::status() {
  const std::lock_guard lock(mutex_);
  McpStatus status = status_;
  if (status.listening) return status;
  const auto saved = TRY(project::load_app_settings());
  status.settings = saved.mcp;
  status.default_input_root = default_input_root(saved);
  return status;
}

ServiceResult<McpStatus> AgentServer::change_settings(const project::McpSettings& settings) {
  const std::lock_guard lock(mutex_);
  const CheckedSettings checked = TRY(check_settings(settings));
  restart(checked);
  TRY(project::update_app_settings([&](project::AppSettings& saved) {
    saved.mcp = checked.settings;
    return true;
  }));
  return status_;
}

void AgentServer::restart(const CheckedSettings& checked) {
  server_.reset();
  // Tools that still work end soon, and nobody waits for them.
  work_.cancel();
  work_ = CancelToken();
  status_ = {.settings = checked.settings, .default_input_root = checked.default_input_root};
  if (!checked.settings.enabled) return;
  const uint16_t port = checked.settings.port;
  const AgentContext context{.tasks = tasks_,
                             .exports = exports_,
                             .engines = engines_,
                             .input_roots = checked.settings.input_roots,
                             .cancel = work_};
  auto server = net::HttpServer::start({.ports = {port}}, [=](const net::HttpRequest& request) {
    return answer_agent(context, port, request);
  });
  if (server) {
    server_ = *std::move(server);
    status_.listening = true;
    status_.address = fmt::format("http://127.0.0.1:{}/mcp", port);
  } else {
    status_.error = fmt::format("无法监听 127.0.0.1:{}，端口可能已被占用", port);
  }
}

void AgentServer::stop() {
  const std::lock_guard lock(mutex_);
  restart({});
}

}  // namespace torvane::mcp
