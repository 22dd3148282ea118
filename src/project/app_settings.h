// What the user has chosen for the whole application: settings.json in the application-data folder.
// The console and the desktop program both change it.
#pragma once

#include "base/result.h"
#include "json/record.h"
#include "process/hardware.h"

namespace torvane::project {

// The agent server.
struct McpSettings {
  bool enabled = false;
  uint16_t port = 39877;
  std::vector<Path> input_roots;  // what agents may use as input
  static const json::Type& json();
};

struct HardwareSettings {
  std::optional<process::GpuSelection> default_gpu;
  bool ask_on_multiple_gpus = true;
  bool operator==(const HardwareSettings&) const = default;
  static const json::Type& json();
};

// Whom this program may talk to: web addresses, empty at first. What has none is not offered.
struct ServiceAddresses {
  std::string statistics_and_reports;
  std::string updates;      // the list of releases
  std::string cloud_drive;  // the host on which releases may lie besides the one of that list
  static const json::Type& json();
};

struct AppSettings {
  static constexpr uint32_t kCurrentSchema = 2;

  McpSettings mcp;
  uint32_t schema_version = 0;
  Path projects_root;
  std::vector<Path> earlier_roots;  // projects may come back there from the trash
  bool planner_enabled = true;
  HardwareSettings hardware;
  std::optional<ServiceAddresses> addresses;  // people write them by hand
  static const json::Type& json();
};

// A missing file gives the defaults; a damaged one is an error and stays as it is.
Result<AppSettings> load_app_settings();

// The only way to change settings: loads them, calls `change` and saves them if it returns true,
// while all other programs and threads wait. So it must be quick and take no other document's lock.
Result<AppSettings> update_app_settings(const std::function<Result<bool>(AppSettings&)>& change);

}  // namespace torvane::project
