// All tasks in memory, and tasks.json, which keeps them between programs. The file is always
// written whole.
//
// Every call may come from any thread. Only save() waits for the disk, and nobody waits for it but
// others who save.
#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include "base/service_error.h"
#include "tasks/records/task_record.h"

namespace torvane::tasks {

class TaskStore {
 public:
  explicit TaskStore(Path folder) : folder_(std::move(folder)) {}

  // What tasks.json holds; nothing when there is none. A damaged file is an error and stays. A task
  // that can't be read stays in the file as it is, and the others are there.
  ServiceResult<> load();
  // Once it has returned, what was changed before the call is on the disk. Fails where the task's
  // own record can't be written any more; others that can't be are kept in the file as they were.
  ServiceResult<> save(const std::optional<Uuid>& task = {});

  // Copies, in the order of their ids.
  std::vector<TaskRecord> all() const;
  std::optional<TaskRecord> find(const Uuid& id) const;
  // The first one that fits.
  using Test = std::function<bool(const TaskRecord&)>;
  std::optional<TaskRecord> find_if(const Test& fits) const;
  void for_each(const std::function<void(const TaskRecord&)>& look) const;  // without a copy
  // Of all that fit.
  std::vector<Uuid> ids_if(const Test& fits) const;
  // The file has a task of this id that can't be read, be it one of a later version.
  bool is_unreadable(const Uuid& id) const;

  // Refuses what could never be saved, be it for a name that is no text.
  Result<> put(TaskRecord task);
  void erase(const Uuid& id);
  // For when no task runs: each keeps the last of its events. The journals of the runs have all.
  void forget_earlier_events();
  // Calls `change` with the record, which must be quick: a running task reports meanwhile. False
  // when there is no such task.
  bool change(const Uuid& id, const std::function<void(TaskRecord&)>& change);

 private:
  using Text = std::shared_ptr<const std::string>;
  struct Entry {
    TaskRecord record;
    bool changed = true;  // since its text was made
    Text text = {};
  };

  Result<std::vector<Text>> texts(const std::optional<Uuid>& task);  // with the mutex held

  const Path folder_;
  std::mutex file_;           // held while it is written; taken before the other one
  mutable std::mutex mutex_;  // over the members below
  std::map<Uuid, Entry> tasks_;
  std::map<std::string, Text, std::less<>> unreadable_;  // by their ids
  bool unsaved_ = false;
};

}  // namespace torvane::tasks
