// Points in time as documents write them.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace torvane {

using Time = std::chrono::sys_time<std::chrono::nanoseconds>;

Time now();

// RFC 3339 with any offset.
std::optional<Time> parse_time(std::string_view text);
// RFC 3339 in UTC with "Z"; a fraction of 3, 6 or 9 digits only when it is not zero.
std::string time_text(Time time);

// "20250301-142233": local time, for names of folders and files.
std::string local_time_name(Time time, char separator = '-');

uint64_t milliseconds_since(std::chrono::steady_clock::time_point start);

}  // namespace torvane
