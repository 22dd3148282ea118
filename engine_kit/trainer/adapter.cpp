#include "trainer/adapter.h"

#include <fmt/format.h>

#include <cstdlib>
#include <fstream>
#include <thread>

#include "base/numbers.h"
#include "base/text.h"

namespace trainer {
namespace {

// The value of the first "key : value" line.
std::string value_in(const char* path, std::string_view key) {
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with(key) && line.contains(':')) {
      return std::string(torvane::trim(std::string_view(line).substr(line.find(':') + 1)));
    }
  }
  return {};
}

}  // namespace

std::string Adapter::info() const {
  return fmt::format(
      "AdapterInfo {{ name: \"{}\", vendor: 0, device: 0, device_type: IntegratedGpu, "
      "device_pci_bus_id: \"\", driver: \"cpu\", driver_info: \"{} threads\", backend: Cpu }}",
      name, threads);
}

Adapter find_adapter() {
  Adapter adapter;
  adapter.name = value_in("/proc/cpuinfo", "model name");
  std::erase(adapter.name, '"');
  if (adapter.name.empty()) adapter.name = "CPU";
  adapter.threads = std::max(1u, std::thread::hardware_concurrency());
  const std::string available = value_in("/proc/meminfo", "MemAvailable");  // "18802000 kB"
  const auto kilobytes = torvane::parse_number<uint64_t>(torvane::split(available, ' ')[0]);
  adapter.free_memory = kilobytes.value_or(4 << 20) * 1024;
  return adapter;
}

bool is_adapter_wanted() {
  const char* selector = std::getenv("CUBECL_WGPU_DEFAULT_DEVICE");
  const std::string_view text = selector ? selector : "";
  const size_t number = text.find('(');
  return number == text.npos || text.substr(number) == "(0)";
}

}  // namespace trainer
