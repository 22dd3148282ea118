// What pages and agents are told when they start a task.
#pragma once

#include "tasks/task_service.h"

namespace torvane::tasks {

struct TaskStartReply {
  bool accepted = false;
  Uuid task_id;
  std::optional<Uuid> run_id;
  TaskStatus status = TaskStatus::kCreated;
  uint64_t revision = 0;
  static const json::Type& json();
};

TaskStartReply start_reply(const LaunchOutcome& launched);

}  // namespace torvane::tasks
