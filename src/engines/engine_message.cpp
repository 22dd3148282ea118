#include "engines/engine_message.h"

#include <algorithm>

#include "base/text.h"

namespace torvane::engines {

bool is_notable_line(std::string_view line) {
  constexpr std::string_view kWords[] = {"bundle",       "register",  "triang",         "elapsed",
                                         "warning",      "error",     "failed",         "cannot",
                                         "writing",      "loading",   "loop detection", "matching",
                                         "transforming", "unable to", "aligning"};
  const std::string lower = lower_ascii(line);
  return std::ranges::any_of(kWords, [&](std::string_view word) { return lower.contains(word); });
}

std::string engine_message(std::string_view line) {
  const std::string_view start = first_characters(line, 360);
  return std::string(start) + (start.size() < line.size() ? "…" : "");
}

}  // namespace torvane::engines
