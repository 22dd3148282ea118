#pragma once

#include <string>
#include <string_view>

namespace torvane::platform {

// An IPv4 or IPv6 address and nothing else.
bool is_network_address(std::string_view text);

// The name that this machine has given itself; empty when it has none.
std::string host_name();

// Whoever waits for the socket, on any thread, goes on at once. It stays open.
void end_connection(int socket);

// Child processes don't get the socket, and so can't keep its port.
void keep_from_engines(int socket);

}  // namespace torvane::platform
