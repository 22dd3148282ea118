// COLMAP's lines, as Google's logging library writes them:
//   "E20261018 12:00:00.000000 1234 mapper.cc:42] message"
#pragma once

#include <optional>
#include <string_view>

namespace torvane::engines {

struct LogLine {
  char severity;  // 'I', 'W', 'E' or 'F'
  std::string_view message;
};
// Nothing when the line is of another form. The message points into it.
std::optional<LogLine> parse_log_line(std::string_view line);

}  // namespace torvane::engines
