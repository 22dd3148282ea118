// The journal of a run: activity-<run id>.log in the project's folder of logs. A header line, the
// run's events in their order, and a footer that tells whether any is missing. A journal without a
// footer was not closed: the program was killed or the disk is full.
#pragma once

#include <thread>

#include "activity/event.h"
#include "activity/registered_log.h"

namespace torvane::activity {

struct RunHeader {
  uint32_t activity_version = 1;
  Uuid task_id;
  Uuid run_id;
  std::optional<Uuid> project_id;
  Time started_at;

  static const json::Type& json();
};

struct RunFooter {
  bool activity_closed = true;
  Uuid run_id;
  bool complete = false;

  static const json::Type& json();
};

// The journal of a run whose program was killed: nobody knows what is missing in it.
ServiceResult<RegisteredLog> find_abandoned_journal(const Path& project, const Uuid& run_id);

// Written by a thread of its own. Whatever goes wrong with it, the run goes on.
class ActivityJournal {
 public:
  ActivityJournal();
  ~ActivityJournal();
  ActivityJournal(const ActivityJournal&) = delete;
  ActivityJournal& operator=(const ActivityJournal&) = delete;

  // Never waits: an event for which there is no room makes the journal incomplete. Signs of life
  // and pictures of engines are not kept.
  void record(const PipelineEvent& event);

  // Once the run has a project. Only the first call counts.
  void start(const Path& project, const RunHeader& header);
  // The journal, once it can be read.
  std::optional<RegisteredLog> registration() const;

  // Writes what is left, for at most five seconds. Gives the finished journal, if there is one.
  std::optional<RegisteredLog> close();

 private:
  struct State;
  static void write(State& state, const Path& project, const RunHeader& header);

  const std::shared_ptr<State> state_;  // outlives us where the disk doesn't answer
  std::jthread writer_;
};

}  // namespace torvane::activity
