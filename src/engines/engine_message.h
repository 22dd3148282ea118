// Which lines of an engine the user is shown while it works.
#pragma once

#include <string>
#include <string_view>

namespace torvane::engines {

// The line tells what the engine does now, or of trouble.
bool is_notable_line(std::string_view line);

// The line as a message: its start, when it is a long one.
std::string engine_message(std::string_view line);

}  // namespace torvane::engines
