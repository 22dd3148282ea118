// Which bytes of a log go into a page. No line is shown in parts: half a line may hold half a name,
// which nobody would recognise as private.
#pragma once

#include <cstdint>
#include <string>

namespace torvane::tasks {

struct WindowRequest {
  uint64_t from = 0;      // nothing before it
  uint64_t readable = 0;  // the log's length, as far as it is the run's
  bool tail = false;      // the last lines, not the next ones
  bool live = false;      // more may be written at any moment
  uint64_t bytes = 0;     // at most
  size_t lines = 0;       // at most
};

// What is to be read from the file.
struct WindowBytes {
  uint64_t start = 0;
  uint64_t size = 0;
  bool cut = false;  // there was no room for all
};
WindowBytes plan_window(const WindowRequest& request);

struct LogWindow {
  uint64_t start = 0;
  std::string text;            // whole lines; the last one may be unfinished
  bool inside_line = false;    // it is
  bool one_long_line = false;  // a single line has no room in the page
  bool hidden = false;         // a part of a line, not to be shown
  bool too_small = false;      // not even for one character
  bool truncated = false;      // something before the text was dropped
  bool more_lines = false;     // whole ones stand behind it
};
LogWindow take_window(const WindowRequest& request, const WindowBytes& plan, std::string bytes);

}  // namespace torvane::tasks
