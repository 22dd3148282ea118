// Lets the AI agents of this machine's user make and export models, when the user has allowed it.
// Their tools are in tools.h.
#pragma once

#include "mcp/agent_context.h"
#include "mcp/agent_settings.h"
#include "net/http_server.h"

namespace torvane::mcp {

struct McpStatus {
  project::McpSettings settings;
  bool listening = false;
  std::optional<std::string> address;  // while it listens
  std::optional<Path> default_input_root;
  std::optional<std::string> error;  // why it doesn't, although it should
  static const json::Type& json();
};

// All calls may come from any thread. One change at a time: what holds is what was saved last.
class AgentServer {
 public:
  AgentServer(tasks::TaskService& tasks, ModelExports& exports, engines::EnginePaths engines)
      : tasks_(tasks), exports_(exports), engines_(std::move(engines)) {}
  ~AgentServer() { stop(); }

  // Nobody is answered any more, and no generation begins for those who still wait.
  void stop();

  // With the settings that were saved.
  void start();
  ServiceResult<McpStatus> status();
  // Saves them, too. A port that is taken is told in the status.
  ServiceResult<McpStatus> change_settings(const project::McpSettings& settings);

 private:
  void restart(const CheckedSettings& checked);

  tasks::TaskService& tasks_;
  ModelExports& exports_;
  const engines::EnginePaths engines_;

  std::mutex mutex_;  // over the members below
  McpStatus status_;
  CancelToken work_;  // for the agents of the server that listens
  std::unique_ptr<net::HttpServer> server_;
};

}  // namespace torvane::mcp
