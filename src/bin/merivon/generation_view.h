// What `merivon generate` tells while it works. In a terminal: one living line, and above it what
// is done and what has gone wrong. Elsewhere: a line for each event.
#pragma once

#include "bin/merivon/progress_line.h"
#include "tasks/records/task_record.h"

namespace torvane::merivon {

class GenerationView {
 public:
  explicit GenerationView(ProgressLine& line) : line_(line) {}

  // To be called again and again with the task as it is now.
  void show(const tasks::TaskRecord& task);

 private:
  void tell(const activity::PipelineEvent& event);
  void enter(PipelineStage stage, uint64_t elapsed_ms);

  std::string living_line(const tasks::TaskRecord& task);

  ProgressLine& line_;
  double share_done_ = 0;  // of the run's time; never falls
  uint64_t told_ = 0;      // the last event
  PipelineStage stage_ = PipelineStage::kCreated;
  uint64_t stage_start_ms_ = 0;
};

// "TrainingSplats"
std::string capitalized(std::string_view name);
// "45 s", "12 min", "2 h 5 min"
std::string shown_duration(uint64_t milliseconds);

}  // namespace torvane::merivon
