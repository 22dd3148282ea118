// How far a long step is, on one line of the terminal that is written over and over. Where standard
// error is no terminal nothing is shown.
#pragma once

#include <chrono>

#include "process/run_context.h"

namespace torvane::merivon {

class ProgressLine {
 public:
  ProgressLine();
  ~ProgressLine();  // wipes the line
  ProgressLine(const ProgressLine&) = delete;
  ProgressLine& operator=(const ProgressLine&) = delete;

  void show(const process::StepProgress& step);

 private:
  const bool visible_;
  bool shown_ = false;
  std::chrono::steady_clock::time_point next_;
};

}  // namespace torvane::merivon
