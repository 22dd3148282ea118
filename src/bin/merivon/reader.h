// Whoever reads along on standard error. A person in a terminal reads the language that the locale
// names; programs and all others get every text as it was made.
#pragma once

#include <string>
#include <string_view>

#include "base/error.h"

namespace torvane::merivon {

std::string for_reader(std::string_view text);
// What has happened, to which file, and what to do now.
std::string for_reader(const Error& error);

}  // namespace torvane::merivon
