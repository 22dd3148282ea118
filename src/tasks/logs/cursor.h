// Where a reader of logs has stopped. Between two calls the reader keeps only its signature,
// because assistants copy it digit by digit; this process keeps the rest, and the key.
#pragma once

#include "base/service_error.h"
#include "json/record.h"
#include "platform/files.h"

namespace torvane::tasks {

// In one log.
struct LogPosition {
  std::string identity;  // of the file
  uint64_t offset = 0;   // of the first byte that wasn't returned
  std::string anchor;    // tells what stands before it
  bool rebased = false;  // the file was another one than the registered, and was begun anew
  bool inside_line = false;
  static const json::Type& json();
};

struct LogCursor {
  Uuid task_id;
  Uuid run_id;
  std::vector<std::string> sources;  // sorted
  bool all_sources = false;          // none were named: later ones belong to it too
  std::map<std::string, LogPosition> files;
  static const json::Type& json();
};

// What the reader gets and sends back.
ServiceResult<std::string> sign_cursor(const LogCursor& cursor);
// Only the latest of all readers are known, and none from before the program's start.
constexpr size_t kMostCursors = 1000;
ServiceResult<LogCursor> verify_cursor(std::string_view text);

// What a request asks for: the cursor must belong to it.
struct LogSelection {
  Uuid task_id;
  Uuid run_id;
  std::vector<std::string> sources;  // sorted
  bool all_sources = false;
};
ServiceResult<> check_cursor_binding(const LogCursor& cursor, const LogSelection& selection);

// Of the up to 32 bytes that end at the offset.
Result<std::string> position_anchor(const platform::File& file, uint64_t offset);

}  // namespace torvane::tasks
