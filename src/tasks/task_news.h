// Tells whoever follows the tasks what becomes of them, on a thread of its own: nobody who changes
// a task waits for those who hear of it. Without followers there is no thread.
#pragma once

#include <condition_variable>
#include <thread>

#include "tasks/records/task_events.h"

namespace torvane::tasks {

struct TaskUpdate {
  TaskRecord task;                              // as it is now
  std::vector<activity::PipelineEvent> events;  // since the last update
  uint64_t dropped_event_count = 0;
};
using TaskListener = std::function<void(const TaskUpdate&)>;

class TaskNews {
 public:
  using Find = std::function<std::optional<TaskRecord>(const Uuid&)>;

  explicit TaskNews(Find find) : find_(std::move(find)) {}
  ~TaskNews();  // what has happened is still told

  // The listener hears one update after another. Once the returned handle is gone it isn't called
  // any more, and no call of it runs.
  using Following = std::shared_ptr<const void>;
  [[nodiscard]] Following follow(TaskListener listener);

  void add_change(const Uuid& task);  // told at once
  void add_end(TaskRecord task);      // the last that is heard of a task that is gone
  void add_event(const activity::PipelineEvent& event);  // with all others of a quarter of a second

 private:
  struct Follower;
  using Pending = std::map<Uuid, TaskEventBatch>;

  void work(const std::stop_token& over);
  void tell(Pending pending);
  void tell(const TaskUpdate& update);
  std::vector<std::shared_ptr<Follower>> followers();

  const Find find_;
  std::mutex mutex_;  // over the members below
  std::condition_variable_any news_;
  std::vector<std::weak_ptr<Follower>> followers_;
  Pending pending_;
  std::vector<TaskRecord> gone_;
  bool urgent_ = false;

  std::jthread thread_;
};

}  // namespace torvane::tasks
