// What becomes of the events that a run reports: they change the task's record, and they wait for
// whoever follows the task.
#pragma once

#include <deque>

#include "tasks/records/task_record.h"

namespace torvane::tasks {

// The event belongs to the record's current run; it gets the ids of both and the record's new
// revision. True when the record has a new status or stage, which must not be lost.
bool apply_event(TaskRecord& task, activity::PipelineEvent& event);

// The events of a task since its followers last heard of it: all lines up to a limit, and of every
// other kind the latest.
class TaskEventBatch {
 public:
  void add(const activity::PipelineEvent& event);

  struct Contents {
    std::vector<activity::PipelineEvent> events;  // in the order of their numbers
    uint64_t dropped = 0;                         // lines for which there was no room
  };
  // Empties the batch. Events of another run than this one are nobody's business any more.
  Contents take(const std::optional<Uuid>& run_id);

  bool empty() const { return latest_.empty() && lines_.empty() && dropped_ == 0; }

 private:
  void add_line(const activity::PipelineEvent& event);

  struct Line {
    activity::PipelineEvent event;
    size_t size;  // of its text
  };

  std::optional<Uuid> run_id_;
  std::map<activity::EventKind, activity::PipelineEvent> latest_;
  std::deque<Line> lines_;
  size_t bytes_ = 0;
  uint64_t dropped_ = 0;
};

}  // namespace torvane::tasks
