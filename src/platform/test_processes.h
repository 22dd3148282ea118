// For tests: what became of another process.
#pragma once

#include <chrono>
#include <thread>

#include "platform/files.h"

namespace torvane::platform {

// 'R', 'S' or 'D' while it runs, 'T' while it is stopped, 'Z' when it is dead and nobody has waited
// for it yet, '?' when it is gone.
inline char process_state(int process) {
  const auto stat = read_file("/proc/" + std::to_string(process) + "/stat");
  const size_t name_end = stat ? stat->rfind(')') : std::string::npos;
  return name_end == std::string::npos ? '?' : (*stat)[name_end + 2];
}

inline bool is_running(int process) {
  return !std::string_view("?Z").contains(process_state(process));
}

// Gives it time: a killed process needs some to die.
inline bool ends(int process) {
  using namespace std::chrono_literals;
  for (int i = 0; i < 2000 && is_running(process); ++i) std::this_thread::sleep_for(10ms);
  return !is_running(process);
}

}  // namespace torvane::platform
