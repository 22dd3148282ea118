#include "activity/registered_log.h"

#include "json/record.h"

namespace torvane::activity {

JSON_RECORD(RegisteredLog, required("source", &RegisteredLog::source),
            required("path", &RegisteredLog::path), required("root", &RegisteredLog::root),
            required("file_id", &RegisteredLog::file_id), required("start", &RegisteredLog::start),
            nullable("end", &RegisteredLog::end), sparse("activity", &RegisteredLog::activity),
            sparse("activity_complete", &RegisteredLog::activity_complete));

}  // namespace torvane::activity
