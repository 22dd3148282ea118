#include "platform/memory.h"

#include <fstream>
#include <limits>
#include <string>

namespace torvane::platform {

uint64_t free_memory() {
  std::ifstream file("/proc/meminfo");
  for (std::string name, unit; file >> name;) {
    uint64_t kibibytes = 0;
    if (name == "MemAvailable:" && file >> kibibytes) return kibibytes << 10;
    std::getline(file, unit);
  }
  return std::numeric_limits<uint64_t>::max();
}

}  // namespace torvane::platform
