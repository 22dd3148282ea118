// Whoever reads along. A person in a terminal reads the language that the locale
// names; programs and all others get every text as it was made.
#pragma once

#include <string>
#include <string_view>

#include "base/error.h"

namespace torvane::merivon {

std::string for_reader(std::string_view text);
// What has happened, to which file, and what to do now.
std::string for_reader(const Error& error);
// A text that is part of a result, which goes to standard output.
std::string in_result(std::string_view text);

}  // namespace torvane::merivon
