#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace torvane::platform {

// An IPv4 or IPv6 address and nothing else.
bool is_network_address(std::string_view text);

// The name that this machine has given itself; empty when it has none.
std::string host_name();

using Ipv4Address = std::array<uint8_t, 4>;
// Of all this machine's interfaces; empty when the system doesn't tell.
std::vector<Ipv4Address> ipv4_addresses();

// Whoever waits for the socket, on any thread, goes on at once, and the peer when it is closed.
void end_connection(int socket);

// Of a connection to 127.0.0.1: whoever is at its other end, `peer`, runs for the same user as this
// program. False when nobody is there any more.
bool is_own_connection(const std::string& peer, uint16_t peer_port, uint16_t port);

// Child processes don't get the socket, and so can't keep its port.
void keep_from_engines(int socket);

}  // namespace torvane::platform
