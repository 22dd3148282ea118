// All tasks in memory, and tasks.json, which keeps them between programs. The file is always
// written whole.
//
// Every call may come from any thread. Who reads, decides and then changes holds a lock of its own
// around that; here each call is safe by itself.
#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include "base/service_error.h"
#include "tasks/task_record.h"

namespace torvane::tasks {

class TaskStore {
 public:
  explicit TaskStore(Path folder) : folder_(std::move(folder)) {}

  // What tasks.json holds; nothing when there is none. A damaged file is an error and stays.
  ServiceResult<> load();
  // Without an answer where the task's own record can't be written, be it by a name that is no
  // text. Other tasks that can't be are kept in the file as they were.
  ServiceResult<> save(const std::optional<Uuid>& task = {});

  // Copies, in the order of their ids.
  std::vector<TaskRecord> all() const;
  std::optional<TaskRecord> find(const Uuid& id) const;

  void put(TaskRecord task);
  void erase(const Uuid& id);
  // Calls `change` with the record, which must be quick: a running task reports meanwhile. False
  // when there is no such task.
  bool change(const Uuid& id, const std::function<void(TaskRecord&)>& change);

 private:
  struct Entry {
    TaskRecord record;
    bool changed = true;  // since its text was made
    std::shared_ptr<const std::string> text = {};
  };

  const Path folder_;
  mutable std::mutex mutex_;
  std::map<Uuid, Entry> tasks_;
};

}  // namespace torvane::tasks
