// The event "task-update": a task that has changed.
#pragma once

#include "commands/events.h"
#include "pipeline/state/gps_checkpoint.h"
#include "tasks/task_service.h"

namespace torvane::commands {

struct TaskRunSummary {
  Uuid run_id;
  std::string kind;
  static const json::Type& json();
};

// A task's record without what no page shows.
struct TaskUpdateView : tasks::TaskRecord {
  std::optional<pipeline::GpsAssistance> gps_assistance;
  bool imported_reconstruction = false;
  std::vector<TaskRunSummary> run_summaries;
  static const json::Type& json();
};

struct TaskEventsPage {
  TaskUpdateView task;
  std::vector<activity::PipelineEvent> events;  // since the last update
  uint64_t dropped_event_count = 0;             // for which there was no room
  static const json::Type& json();
};

inline constexpr Event<TaskEventsPage> kTaskUpdate{"task-update"};

TaskEventsPage task_events_page(const tasks::TaskUpdate& update);

}  // namespace torvane::commands
