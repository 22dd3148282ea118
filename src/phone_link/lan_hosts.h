#pragma once

#include <string>
#include <vector>

#include "platform/network.h"

namespace torvane::phone_link {

// The addresses under which a phone in the same network can find this machine, at most eight: those
// of home networks first.
std::vector<std::string> list_lan_hosts(
    std::vector<platform::Ipv4Address> addresses = platform::ipv4_addresses());

}  // namespace torvane::phone_link
