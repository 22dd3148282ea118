// The task that is being generated now, as the other programs of the user see it: small files
// beside generation.lock. The program that generates keeps its record in one of them; another one
// asks it to stop.
#pragma once

#include "tasks/records/task_record.h"

namespace torvane::tasks {

class RunningTaskFile {
 public:
  explicit RunningTaskFile(const Path& generation_lock);

  // For the program that generates, which calls both about every second. What can't be written is
  // not seen elsewhere; the generation goes on.
  void show(const TaskRecord& task) const;
  bool is_asked_to_stop(const Uuid& run_id) const;

  // For all others. It stays there when it has ended. One whose program was killed is interrupted.
  std::optional<TaskRecord> read() const;
  void forget(const Uuid& task_id) const;
  Result<> ask_to_stop(const Uuid& run_id) const;
  const Path& path() const { return task_; }  // changes with the record

 private:
  Path stop_file(const Uuid& run_id) const;

  const Path lock_, task_;
};

}  // namespace torvane::tasks
