// Takes what is private out of log and diagnostic text before it is shown to people, handed to
// agents or sent anywhere.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/paths.h"

namespace torvane::activity {

// What a run's text must not show: these paths with their names, the user and this machine. Longest
// first, so that no token hides a part of another.
std::vector<std::string> collect_private_tokens(const std::vector<Path>& paths);

// Tokens are replaced wherever they stand; so are words that look like paths, addresses, hosts or
// files, and whole lines that speak of credentials or identifiers. Line feeds stay as they are;
// other control characters go.
std::string redact_log_text(std::string_view text, const std::vector<std::string>& private_tokens);

}  // namespace torvane::activity
