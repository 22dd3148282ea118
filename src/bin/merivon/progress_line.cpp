#include "bin/merivon/progress_line.h"

#include <fmt/format.h>

#include <cstdio>

#include "platform/interrupt.h"

namespace torvane::merivon {

using namespace std::chrono_literals;

constexpr const char* kWipe = "\r\x1b[K";

ProgressLine::ProgressLine() : visible_(platform::errors_go_to_terminal()) {}

ProgressLine::~ProgressLine() {
  if (shown_) std::fputs(kWipe, stderr);
}

void ProgressLine::show(const process::StepProgress& step) {
  const auto now = std::chrono::steady_clock::now();
  if (!visible_ || now < next_) return;
  next_ = now + 100ms;
  shown_ = true;
  const std::string total = step.total == 0 ? "" : fmt::format(" of {}", step.total);
  const std::string count = fmt::format("{}{} {}", step.current, total, step.unit);
  fmt::print(stderr, "{}{}", kWipe, step.unit.empty() ? step.message : count);
  std::fflush(stderr);
}

}  // namespace torvane::merivon
