#pragma once

#include <string>
#include <string_view>

namespace torvane::platform {

// An IPv4 or IPv6 address and nothing else.
bool is_network_address(std::string_view text);

// The name that this machine has given itself; empty when it has none.
std::string host_name();

}  // namespace torvane::platform
