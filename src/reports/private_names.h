// What a report must not tell of a run: the names and folders of all its captures, its project, the
// user and this machine.
#pragma once

#include "tasks/records/task_record.h"

namespace torvane::reports {

class PrivateNames {
 public:
  explicit PrivateNames(const tasks::TaskRecord& task);

  std::string redact(std::string_view text) const;
  // Of an error, which quotes what an engine has said: that may begin and end within a name.
  std::string redact_error(std::string_view text) const;

 private:
  std::vector<std::string> tokens_;
};

}  // namespace torvane::reports
