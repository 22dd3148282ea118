// How far a long step is, on one line of the terminal that is written over and over. Where standard
// error is no terminal only the lines that are to stay are written.
#pragma once

#include <chrono>
#include <set>

#include "process/run_context.h"

namespace torvane::merivon {

class ProgressLine {
 public:
  ProgressLine();
  ~ProgressLine();  // wipes the line
  ProgressLine(const ProgressLine&) = delete;
  ProgressLine& operator=(const ProgressLine&) = delete;

  bool visible() const { return visible_; }
  void show(const process::StepProgress& step);
  void show(std::string_view text);
  // A line that stays, above the living one.
  void say(std::string_view text);
  // Says each text once: several steps may notice the same thing.
  void warn(const std::string& text);

 private:
  void wipe();

  const bool visible_;
  const bool can_rewrite_;  // the terminal understands how
  std::set<std::string> warnings_;
  bool shown_ = false;
  std::chrono::steady_clock::time_point next_;
};

// "120/780 pairs"
std::string shown_count(uint64_t current, uint64_t total, std::string_view unit);

}  // namespace torvane::merivon
