#include "commands/desktop/files_dropped.h"

#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(FilesDropped, required("paths", &FilesDropped::paths));

}  // namespace torvane::commands
