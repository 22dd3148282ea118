// What a project's last run has told, from its journal: for runs that no task remembers.
#pragma once

#include "activity/event.h"
#include "base/service_error.h"

namespace torvane::activity {

struct LatestActivityEvents {
  std::vector<PipelineEvent> events;  // oldest first
  bool journal_persisted = false;     // the journal was closed, and nothing is missing in it
};

struct JournalQuery {
  Path project_folder;
  Uuid project_id;
  std::optional<Uuid> task_id, run_id;  // absent: any
  std::vector<Path> private_paths;      // no event shows them
};

// Nothing where the project has no journal. Of two that began at the same time neither counts.
ServiceResult<std::optional<LatestActivityEvents>> load_latest_activity_events(
    const JournalQuery& query);

// Makes an event fit to be shown: a sentence that people may read, else its redacted message, and
// nothing about the machine.
void sanitize_activity_event(PipelineEvent& event, const std::vector<std::string>& private_tokens);

}  // namespace torvane::activity
