#include "tasks/start_reply.h"

#include "json/record.h"

namespace torvane::tasks {

JSON_RECORD(TaskStartReply, required("accepted", &TaskStartReply::accepted),
            required("task_id", &TaskStartReply::task_id),
            nullable("run_id", &TaskStartReply::run_id),
            required("status", &TaskStartReply::status),
            required("revision", &TaskStartReply::revision));

TaskStartReply start_reply(const LaunchOutcome& launched) {
  return {.accepted = launched.started,
          .task_id = launched.task_id,
          .run_id = launched.run_id,
          .status = launched.status,
          .revision = launched.revision};
}

}  // namespace torvane::tasks
