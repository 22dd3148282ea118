#include "engines/colmap/log_line.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"

namespace torvane::engines {

std::optional<LogLine> parse_log_line(std::string_view line) {
  line = trim(line);
  const size_t bracket = line.find(']');
  if (bracket == std::string_view::npos) return std::nullopt;
  const std::vector<std::string_view> fields = words(line.substr(0, bracket));
  if (fields.size() != 4) return std::nullopt;
  const std::string_view date = fields[0], thread = fields[2], place = fields[3];
  if ((date.size() != 5 && date.size() != 9) || !std::string_view("EFIW").contains(date[0]) ||
      !std::ranges::all_of(thread, [](char c) { return c >= '0' && c <= '9'; }) ||
      !parse_number<uint32_t>(place.substr(place.find(':') + 1)) || !place.contains(':'))
    return std::nullopt;
  return LogLine{date[0], trim(line.substr(bracket + 1))};
}

}  // namespace torvane::engines
