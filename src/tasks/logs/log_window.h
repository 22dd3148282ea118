// Which bytes of a log go into a page. No line is shown in parts: half a line may hold half a name,
// which nobody would recognise as private.
#pragma once

#include <cstdint>
#include <string>

#include "platform/files.h"

namespace torvane::tasks {

struct WindowRequest {
  uint64_t from = 0;      // nothing before it
  uint64_t readable = 0;  // the log's length, as far as it is the run's
  bool tail = false;      // the last lines, not the next ones
  bool live = false;      // more may be written at any moment
  uint64_t bytes = 0;     // at most
  size_t lines = 0;       // at most
};

struct LogWindow {
  enum class Kind {
    kNothing,
    kLines,       // whole ones; the last may be unfinished
    kPartOfLine,  // which is not to be shown
    kLongLine,    // the same of a single line that has no room in the page
    kNoRoom,      // not even for one character
  };
  Kind kind = Kind::kNothing;
  uint64_t start = 0;  // of the text in the log
  std::string text;
  bool truncated = false;  // something before the text was dropped
  bool more = false;       // can be read behind it at once

  uint64_t end() const { return start + text.size(); }
  bool ends_inside_line() const { return !text.empty() && !text.ends_with('\n'); }
};
Result<LogWindow> read_window(const platform::File& log, const WindowRequest& request);

}  // namespace torvane::tasks
