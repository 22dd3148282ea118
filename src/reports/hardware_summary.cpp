#include "reports/hardware_summary.h"

#include "base/text.h"
#include "engines/graphics_cards/nvidia_devices.h"
#include "platform/files.h"

namespace torvane::reports {
namespace {

constexpr size_t kLongest = 256;  // characters of a text
constexpr size_t kMostCards = 16;

std::optional<std::string> value_of_line(std::string_view os_release, std::string_view name) {
  for (std::string_view line : lines(os_release)) {
    if (!line.starts_with(name) || !line.substr(name.size()).starts_with('=')) continue;
    line.remove_prefix(name.size() + 1);
    while (line.starts_with('"')) line.remove_prefix(1);
    while (line.ends_with('"')) line.remove_suffix(1);
    if (!line.empty()) return std::string(first_characters(line, kLongest));
  }
  return std::nullopt;
}

}  // namespace

ReportSystem describe_system(std::string_view os_release) {
  ReportSystem system;
  system.name = value_of_line(os_release, "ID").value_or(system.name);
  system.version = value_of_line(os_release, "VERSION_ID");
  return system;
}

ReportEnvironment collect_hardware_summary(const CancelToken& cancel) {
  ReportEnvironment environment;
  if (const auto text = platform::read_file("/etc/os-release", 1 << 20))
    environment.system = describe_system(to_utf8(*text));
  const auto cards = engines::query_nvidia_smi(cancel);
  if (!cards) return environment;
  for (const process::GpuDeviceInfo& card : *cards) {
    if (environment.gpus.size() == kMostCards) break;
    environment.gpus.push_back({.name = card.name,
                                .driver_version = card.driver_version,
                                .total_memory_mb = card.total_memory_mb,
                                .compute_capability = card.compute_capability});
  }
  return environment;
}

}  // namespace torvane::reports
