// Where a reader of logs has stopped. The reader keeps it between two calls and can't change it: it
// is signed with a key that only this process knows.
#pragma once

#include <array>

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
  uint32_t version = 1;
  Uuid task_id;
  Uuid run_id;
  std::vector<std::string> sources;  // sorted
  bool all_sources = false;          // none were named: later ones belong to it too
  std::map<std::string, LogPosition> files;
  static const json::Type& json();
};

using CursorKey = std::array<uint8_t, 32>;
const CursorKey& process_cursor_key();

ServiceResult<std::string> sign_cursor(const LogCursor& cursor,
                                       const CursorKey& key = process_cursor_key());
ServiceResult<LogCursor> verify_cursor(std::string_view text,
                                       const CursorKey& key = process_cursor_key());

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
