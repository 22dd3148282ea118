#include "bin/merivon/progress_line.h"

#include <fmt/format.h>

#include <cstdio>
#include <cstdlib>

#include "bin/merivon/reader.h"
#include "platform/interrupt.h"

namespace torvane::merivon {

using namespace std::chrono_literals;

namespace {

// Whoever read along may have gone; that is no reason to end, as fmt::print() would.
void write(const std::string& text) {
  std::fputs(text.c_str(), stderr);
  std::fflush(stderr);
}

bool is_dumb_terminal() {
  const char* kind = std::getenv("TERM");
  return kind && std::string_view(kind) == "dumb";
}

}  // namespace

ProgressLine::ProgressLine()
    : visible_(platform::errors_go_to_terminal()), can_rewrite_(visible_ && !is_dumb_terminal()) {}

ProgressLine::~ProgressLine() { wipe(); }

void ProgressLine::show(const process::StepProgress& step) {
  show(step.unit.empty() ? for_reader(step.message)
                         : shown_count(step.current, step.total, step.unit));
}

void ProgressLine::show(std::string_view text) {
  const auto now = std::chrono::steady_clock::now();
  if (!can_rewrite_ || now < next_) return;
  next_ = now + 100ms;
  shown_ = true;
  // Cut at the terminal's edge: a line that has wrapped can't be written over. The cursor waits at
  // its start, for whoever else writes.
  write(fmt::format("\r\x1b[K\x1b[?7l{}\x1b[?7h\r", text));
}

void ProgressLine::say(std::string_view text) {
  wipe();
  write(for_reader(text) + '\n');
}

void ProgressLine::warn(const std::string& text) {
  if (warnings_.insert(text).second) say(text);
}

void ProgressLine::wipe() {
  if (std::exchange(shown_, false)) std::fputs("\r\x1b[K", stderr);
  next_ = {};
}

std::string shown_count(uint64_t current, uint64_t total, std::string_view unit) {
  const std::string count =
      total == 0 ? fmt::format("{}", current) : fmt::format("{}/{}", current, total);
  return fmt::format("{} {}", count, for_reader(unit));
}

}  // namespace torvane::merivon
