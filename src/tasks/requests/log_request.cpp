#include "tasks/requests/log_request.h"

#include "json/record.h"

namespace torvane::tasks {

JSON_RECORD(LogRequest, kRefuseUnknown, required("task_id", &LogRequest::task_id),
            optional("run_id", &LogRequest::run_id), optional("sources", &LogRequest::sources),
            optional("cursor", &LogRequest::cursor),
            optional("tail_lines", &LogRequest::tail_lines),
            optional("max_bytes", &LogRequest::max_bytes).by_position());

}  // namespace torvane::tasks
