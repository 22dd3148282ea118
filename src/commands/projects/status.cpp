#include "commands/projects/status.h"

namespace torvane::commands {

ProjectSummaryStatus project_status(TaskStatus status) {
  switch (status) {
    case TaskStatus::kStarting:
    case TaskStatus::kRunning:
    case TaskStatus::kCancelling:
      return ProjectSummaryStatus::kRunning;
    case TaskStatus::kCompleted:
      return ProjectSummaryStatus::kCompleted;
    case TaskStatus::kFailed:
      return ProjectSummaryStatus::kFailed;
    case TaskStatus::kCancelled:
      return ProjectSummaryStatus::kCancelled;
    case TaskStatus::kCreated:
    case TaskStatus::kInterrupted:
      break;
  }
  return ProjectSummaryStatus::kInterrupted;
}

}  // namespace torvane::commands
